#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace zelk::tui {

// What a single line of Markdown is. A line comes without its line feed.

bool is_blank(std::string_view line);
std::string_view skip_blanks(std::string_view line);

// Columns before the text. A tab reaches to the next multiple of four.
size_t indent_of(std::string_view line);
std::string without_indent(std::string_view line, size_t most);

struct Heading {
    int level{};
    std::string_view text;
};
std::optional<Heading> heading(std::string_view line);
int underline_level(std::string_view line);  // of the heading above it; 0: it is none
bool is_rule(std::string_view line);

struct Fence {
    char character{};
    size_t length{}, indent{};  // columns
    std::string_view language;
};
std::optional<Fence> fence(std::string_view line);
bool ends_fence(std::string_view line, char character, size_t length);  // one that opened like this

struct ListItem {
    size_t indent{};          // columns before the marker
    std::string_view number;  // with its sign; empty for a bullet
    std::string_view text;    // behind the marker and one blank
    size_t column{};          // where the words of the text begin
};
std::optional<ListItem> list_item(std::string_view line);

struct Quote {
    size_t indent{};
    int depth{};
    std::string_view text;
};
std::optional<Quote> quote(std::string_view line, int deepest = 1000);

bool has_pipe(std::string_view line);            // one that isn't escaped
bool is_table_delimiter(std::string_view line);  // |---|:-:|
bool is_paragraph(std::string_view line);        // may be a heading's text or a term
bool continues_quote(std::string_view line);
std::optional<std::string_view> definition(std::string_view line);  // ": text"

struct FootnoteStart {
    std::string_view label, text;
};
std::optional<FootnoteStart> footnote_start(std::string_view line);

// Whether the character there is punctuation behind an odd number of backslashes.
bool is_escaped(std::string_view text, size_t at);
bool is_punctuation(char c);

}  // namespace zelk::tui
