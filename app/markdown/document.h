#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::app {

// A stretch of a line's text that looks different, or leads somewhere.
struct InlineStyle {
    size_t begin = 0, end = 0;
    bool bold = false, italic = false, strike = false, code = false, muted = false;
    std::string link;  // where a click leads; empty: nowhere
    bool operator==(const InlineStyle&) const = default;
};

struct InlineText {
    std::string text;
    std::vector<InlineStyle> styles;  // in order, not overlapping; plain text between them
    bool operator==(const InlineText&) const = default;
};

// A piece of a document, from top to bottom. Which members count depends on the kind.
struct MarkdownBlock {
    enum Kind : uint8_t {
        paragraph,
        heading,
        quote,
        alert,
        list,
        item,
        code,
        table,
        math,
        rule,
        image,
        note,     // at the foot of a page
        meaning,  // of the terms before it
    } kind;
    int level = 0;  // of a heading
    // An alert's kind ("note"), an item's marker ("1."), a code's language, an image's place, a footnote's
    // name.
    std::string name;
    InlineText
        words;  // of a paragraph, a heading, an image's description; code and math stand in `words.text`
    std::vector<MarkdownBlock> children;        // of a quote, an alert, a list, an item, a note, a meaning
    std::vector<std::vector<InlineText>> rows;  // of a table: its cells; the first row is the header
    bool operator==(const MarkdownBlock&) const = default;
};

// Reads a whole document. Raw HTML is left out; bare web addresses become links with a short text. However
// deep a text nests, the blocks don't: a view may follow them down. `as_typed`: lines end
// where they do, and tags and named characters stay what somebody typed.
std::vector<MarkdownBlock> read_markdown(std::string_view text, bool as_typed = false);

// "example.com/path" with long paths cut.
std::string shorten_url(std::string_view url);

}  // namespace zelk::app
