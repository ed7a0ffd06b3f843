#pragma once
#include <string_view>
#include <vector>

#include "engine/tui/activity/tool_card.h"

namespace zelk::tui {

// What a call was made with, a row for each argument that its title doesn't say already: "count: 12".
void argument_rows(const ToolCard& card, int columns, const Theme& theme, std::vector<Line>& rows);

// A row on its own below a call.
void detail_row(std::string_view text, int columns, const Theme& theme, std::vector<Line>& rows);

}  // namespace zelk::tui
