#pragma once
#include <cstddef>
#include <string_view>

namespace zelk {

// How text lies in terminal columns. Positions are byte offsets; an escape sequence takes no column.

// What the terminal draws as one: a character or an emoji of several, with its columns (0, 1 or 2). Combining
// marks are steps of their own, without a column. Control characters take none, a broken byte takes one.
struct WidthStep {
    size_t size{};  // bytes, 0 at the end
    int columns{};
};
WidthStep width_step(std::string_view text, size_t at);

// Where the escape sequence ends that starts with the ESC at that position.
size_t skip_escape(std::string_view text, size_t at);

// The longest start of the text that fits, with the marks that belong to its last character. Escape sequences
// after that are kept while nothing is cut off: they may switch a colour off again.
std::string_view fit_columns(std::string_view text, int columns);

// The same, cut at the last blank where there is one, without the blanks before the cut.
std::string_view fit_words(std::string_view text, int columns);

// The start of the text that must stay on one line: a run of ASCII, or one character with the brackets and
// marks that may not stand apart from it in Chinese and Japanese.
std::string_view unbreakable_start(std::string_view text);

}  // namespace zelk
