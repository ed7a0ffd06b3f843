#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

// A part of an answer that can be taken by itself: a heading, a table, the commands of a shell transcript.
struct MarkdownPart {
    std::string_view kind;
    std::string about;  // whose words tell it from others of its kind
    std::string text;   // without the last line's end: a command that is pasted waits for enter
};

// In the order of the text, `most` at most. What stands in a list, a quote or a footnote is also there alone,
// but for its plain sentences.
std::vector<MarkdownPart> markdown_parts(std::string_view text, size_t most);

}  // namespace zelk::tui
