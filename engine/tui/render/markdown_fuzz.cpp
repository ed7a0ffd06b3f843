#include <cstdint>

#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/tui/render/markdown_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tui;

// Adds the rows of the blocks; each fits, and is safe to print.
static void lay_out(const std::vector<MarkdownBlock>& blocks, int columns, bool open,
                    std::vector<Line>& rows) {
    size_t first = rows.size();
    for (const MarkdownBlock& block : blocks) markdown_rows(block, columns, built_in_theme(true), open, rows);
    for (; first < rows.size(); first++) {
        require(line_width(rows[first]) <= columns);
        for (const Span& span : rows[first]) {
            require(is_utf8(span.text) && is_utf8(span.link));
            for (char c : span.text + span.link) require(static_cast<unsigned char>(c) >= ' ' && c != '\x7f');
        }
    }
}

// An answer as it streams in. The first byte chooses the width, the second the pieces: the finished answer
// looks the same however it came.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    std::string_view text(reinterpret_cast<const char*>(data) + 2, size - 2);
    int columns = 8 + data[0] % 100;
    size_t piece = 1 + data[1];
    MarkdownReader whole, streamed;
    std::vector<Line> rows, streamed_rows;
    whole.add(text);
    whole.finish();
    lay_out(whole.take(), columns, false, rows);
    for (size_t at = 0; at < text.size(); at += piece) {
        streamed.add(text.substr(at, piece));
        lay_out(streamed.take(), columns, false, streamed_rows);
        std::vector<Line> open;
        if (at / piece % 8 == 0) lay_out(streamed.rest(), columns, true, open);
    }
    streamed.finish();
    lay_out(streamed.take(), columns, false, streamed_rows);
    require(rows == streamed_rows);
    return 0;
}
