/*
 * Feeds arbitrary bytes through the real reader and checks what comes out: styles in order and
 * within their text, in cells too, and no nesting beyond 33 levels.
 */
#include <cstdint>
#include <string_view>

#include "app/markdown/document.cpp"
#include "app/markdown/notes_and_terms.cpp"
#include "tests/require.h"

using namespace zelk::app;

static void check(const InlineText& words) {
    size_t at = 0;
    for (const InlineStyle& style : words.styles) {
        require(style.begin >= at && style.end >= style.begin && style.end <= words.text.size());
        at = style.end;
    }
}

static void check(const std::vector<MarkdownBlock>& blocks, int depth) {
    // An empty list below the last block counts here too, so blocks nest 33 deep at most.
    require(depth <= 33);
    for (const MarkdownBlock& block : blocks) {
        check(block.words);
        for (const auto& row : block.rows)
            for (const InlineText& cell : row) check(cell);
        check(block.children, depth + 1);
    }
}

// A whole document. The first byte repeats its beginning: deep nests are long, and rarely found letter by
// letter.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    std::string nested;
    for (int i = 0; i < data[0]; ++i) nested += text.substr(0, 3);
    nested += text;
    // The parity of the size picks `as_typed`, so an input repeats its result.
    check(read_markdown(nested, size % 2 == 0), 0);
    return 0;
}
