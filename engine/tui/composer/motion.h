#pragma once
#include <cstddef>
#include <string_view>

#include "engine/tui/composer/text_buffer.h"

namespace zelk::tui {

// Where the cursor goes and what the delete keys take. A character is what people see as one; the label
// of a paste or an image counts as one character and as one word.

enum class Motion {
    left,
    right,
    word_left,
    word_right,
    line_start,
    line_end,
    text_start,
    text_end,
    unix_word_left  // between blanks, and not beyond the line
};
size_t moved(const TextBuffer& buffer, Motion motion);

// The start of the current paragraph or the one before; the start of the next one.
size_t paragraph_up(std::string_view text, size_t at);
size_t paragraph_down(std::string_view text, size_t at);

// What one of those keys removes: the selection, or from the cursor to where the motion leads. Deleting to a
// line's end takes the line break when there is nothing else.
TextRange doomed(const TextBuffer& buffer, Motion motion);

}  // namespace zelk::tui
