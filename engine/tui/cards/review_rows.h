#pragma once
#include <vector>

#include "engine/conversation/message.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// A change under review: each line with its number and sign, broken where the row ends so that nothing is
// hidden, and what differs from the line that it replaces set off where the theme has a colour for it.
std::vector<Line> review_rows(const std::vector<DiffLine>& lines, int columns, const Theme& theme);

}  // namespace zelk::tui
