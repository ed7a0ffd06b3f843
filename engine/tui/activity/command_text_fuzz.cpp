/*
 * Feeds arbitrary bytes through CommandText and checks the rows that come out, in content and in
 * width.
 */
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/tui/activity/command_text.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tui;

static std::string rows_of(std::string_view bytes, size_t piece) {
    constexpr int kColumns = 12;
    // A budget this small lets short inputs reach the dropped lines too, and twelve columns make
    // most text wrap.
    CommandText text(200);
    for (size_t at = 0; at < bytes.size(); at += piece) text.write(bytes.substr(at, piece), false);
    text.finish();
    std::vector<Line> rows;
    text.rows(0, text.lines(), kColumns, built_in_theme(true), rows);
    text.end_rows(kColumns, "", built_in_theme(true), rows);
    text.last_rows(kColumns, 3, built_in_theme(true), rows);
    std::string all;
    for (const Line& row : rows) {
        require(line_width(row) <= kColumns);
        for (const Span& span : row) {
            require(is_utf8(span.text));
            for (const char c : span.text) require(static_cast<unsigned char>(c) >= ' ' && c != '\x7f');
            all += span.text;
        }
        // Marks where a row ends, so the comparison also notices text that is the same but broken
        // differently.
        all += '\n';
    }
    return all;
}

// What a command prints fits its rows, is safe to show, and looks the same in whatever pieces it comes.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    // The first byte picks pieces of 1 to 8 bytes and the rest is the output. The second run
    // writes it all at once, as size is larger than what is left.
    require(rows_of(bytes, 1 + data[0] % 8) == rows_of(bytes, size));
    return 0;
}
