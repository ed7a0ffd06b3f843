#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace zelk {

// Text from outside, made safe for a terminal: control and broken bytes show as \x1b, invisible characters
// and those that turn the writing direction as \u{200b}. Line feeds and tabs stay when asked. In prose the
// invisible characters stay too: emoji, Persian and Hindi are written with them.
enum class Keep { nothing, lines, lines_and_tabs, prose };
std::string printable(std::string_view text, Keep keep = Keep::nothing);

// The text on one line, in at most `columns` columns, with "…" where it was cut.
// Control bytes show as escapes: text from outside can be printed as it comes out.
std::string one_line(std::string_view text, int columns);

// White space from there on, in any writing, and what looks like it: how much there is until something shows.
struct BlankRun {
    size_t bytes{}, characters{};
};
BlankRun blanks_at(std::string_view text, size_t at);

// printable(), all of it, for what somebody says yes to. Long runs of blanks would push the rest out of
// sight: they are counted instead.
std::string whole_line(std::string_view text);

// printable(), in at most `bytes` bytes: the last three are "..." where it was cut, never inside an escape.
std::string cut_printable(std::string_view text, size_t bytes, bool* was_cut = nullptr);

// The same on one line, with one blank for each run of white space.
std::string short_line(std::string_view text, size_t bytes);

// A line of a file as a tool shows it: printable but for its tabs, "..." after `bytes`
// bytes when it is longer.
std::string capped_line(std::string_view line, size_t bytes);

// One character as printable() shows it, for those who lay text out themselves.
class DisplayCell {
public:
    DisplayCell(std::string_view text, size_t at);
    std::string_view shown() const { return escape_size_ ? std::string_view(escape_, escape_size_) : as_is_; }
    size_t size{};  // bytes in the text, 0 at the end

private:
    std::string_view as_is_;
    char escape_[11];
    uint8_t escape_size_{};
};

// For text that stands inside tags of a prompt: & < > " and control characters become entities, so that it
// can't close or open one.
std::string escape_markup(std::string_view text);

// Terminal columns: 0, 1 or 2 for a grapheme, 0 for escape sequences, 1 for a broken byte.
// base/text/width.h has the steps, and the cuts by width.
int display_width(std::string_view text);

std::string display_path(std::string_view path, std::string_view home);  // "~/src/app"

}  // namespace zelk
