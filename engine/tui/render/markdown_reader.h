#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/render/inline_markdown.h"

namespace zelk::tui {

// An item of a list, by where its text begins.
struct OpenItem {
    size_t column{};  // in the source
    size_t shown{};   // on the screen
};

// A part of an answer that is laid out on its own. Lines of text that follow each other are one.
struct MarkdownBlock {
    enum class Kind : uint8_t { text, code, table, rule, footnotes } kind{};
    bool gap{};                   // a blank row stands before it
    std::string text;             // its lines; of code without the fences
    std::string language;         // as the fence names it
    std::vector<OpenItem> items;  // that the text may belong to
    std::shared_ptr<const FootnoteNumbers> footnotes;
};

// Reads an answer as it streams in.
class MarkdownReader {
public:
    void add(std::string_view text);
    std::vector<MarkdownBlock> take();        // what no further text can change
    std::vector<MarkdownBlock> rest() const;  // what is still open, as if the text ended here
    void finish();                            // no more comes: take() has the rest

private:
    void line(std::string_view line, bool complete);
    bool code_line(std::string_view line);
    bool footnote_line(std::string_view line);
    std::string_view last_line() const;
    bool belongs_to_text(std::string_view line, bool complete) const;
    void text_line(std::string_view line);
    void begin(MarkdownBlock::Kind kind);
    void end_block();
    void end_answer();
    void number_footnotes(std::string_view text);

    std::vector<MarkdownBlock> done_;
    std::string partial_;  // a line that isn't complete
    MarkdownBlock block_;
    bool in_block_ = false, gap_ = false;
    char fence_ = 0;  // of the open code block; 0: it is indented
    size_t fence_length_ = 0, code_indent_ = 0;
    size_t last_line_ = 0;  // where the open block's last line starts
    std::vector<OpenItem> items_;
    std::shared_ptr<FootnoteNumbers> numbers_;
    std::map<std::string, std::string, std::less<>> footnotes_;  // their texts, by label
    bool in_footnote_ = false;
    std::string footnote_;  // its label; empty: there was one before, which counts
};

// Where the line begins on the screen, within the items above it. Those that it doesn't belong to end, but
// for a paragraph that goes on (`first` is false) further left; it joins them when it is one itself.
size_t place_line(std::vector<OpenItem>& items, std::string_view line, bool first);

}  // namespace zelk::tui
