#pragma once
#include <string>
#include <string_view>

namespace zelk {

// Text from outside, made safe for a terminal: control and broken bytes show as \x1b, invisible characters
// and those that turn the writing direction as \u{200b}. Line feeds and tabs stay when asked.
enum class Keep { nothing, lines, lines_and_tabs };
std::string printable(std::string_view text, Keep keep = Keep::nothing);

// The text on one line, in at most `columns` columns, with "…" where it was cut.
// Control bytes show as escapes: text from outside can be printed as it comes out.
std::string one_line(std::string_view text, int columns);

// For text that stands inside tags of a prompt: & < > " become entities, so that it can't close or open one.
std::string escape_markup(std::string_view text);

// Terminal columns: 0, 1 or 2 for a grapheme, 0 for escape sequences, 1 for a broken byte.
int display_width(std::string_view text);

}  // namespace zelk
