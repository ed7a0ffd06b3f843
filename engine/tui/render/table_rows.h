#pragma once
#include <string_view>
#include <vector>

#include "engine/tui/render/inline_markdown.h"

namespace zelk::tui {

// A Markdown table: in a frame where it fits, else as plain columns, else one line for each value.
void table_rows(std::string_view table, int columns, const Theme& theme, const FootnoteNumbers* footnotes,
                std::vector<Line>& rows);

// What is known of a column before its width is chosen, in terminal columns.
struct ColumnNeeds {
    int natural{}, longest_word{};
    bool prose{};  // most of its cells are long
};
// Widths that fit into `room` together: prose gives way before values, and the widest columns before others,
// down to their longest word (or 16). Empty when that isn't enough.
std::vector<int> fit_table(const std::vector<ColumnNeeds>& needs, int room);

}  // namespace zelk::tui
