#pragma once
#include <cstddef>
#include <string>

#include "engine/tui/render/line.h"

// What a row says, the same however a text is broken into rows: without blanks and frames.
namespace zelk::tui {

std::string words_in(const Line& row);
size_t text_in(const Line& row);  // how much that is; a row without any text counts too
// The row without that much of its text, and without the blanks behind it; its indentation stays.
Line without_start(const Line& row, size_t size);

}  // namespace zelk::tui
