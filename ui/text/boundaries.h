#pragma once
#include <cstddef>
#include <string_view>

#include "ui/input/text_client.h"

namespace zelk::ui {

// Where a caret can stand, by the rules of Unicode: letters with their marks, and emoji made of several
// characters, are one step. Offsets are bytes of UTF-8.
size_t previous_letter(std::string_view text, size_t at);  // 0 when there is none
size_t next_letter(std::string_view text, size_t at);      // the end when there is none

// White space and punctuation between words are passed over.
size_t previous_word_start(std::string_view text, size_t at);
size_t next_word_end(std::string_view text, size_t at);

// The word, the white space or the sign under the offset, in one line; empty at its end.
TextRange segment_at(std::string_view line, size_t at);

}  // namespace zelk::ui
