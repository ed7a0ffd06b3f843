#pragma once
#include <vector>

#include "engine/conversation/message.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// Changed lines of a file beside their numbers. What doesn't fit goes on below itself, the numbers stay free.
void diff_rows(const std::vector<DiffLine>& lines, int columns, const Theme& theme, std::vector<Line>& rows);

}  // namespace zelk::tui
