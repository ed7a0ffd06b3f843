/*
 * Measures what paint() costs for two small changes on a test terminal of 200 x 60: a character
 * more in the composer and a row more at the end of the conversation. Both loops first write out
 * what is left of the frame before, because paint() does nothing while output waits; that writing
 * is part of the measured time.
 */
#include <benchmark/benchmark.h>

#include "engine/tui/screen/screen.h"
#include "tests/terminal/terminal.h"

namespace zelk::tui {
namespace {

struct LongConversation : Rows {
    std::vector<Line> rows;
    LongConversation() {
        for (int i = 0; i < 100'000; ++i) {
            rows.push_back(
                {{.text = "row " + std::to_string(i), .style = {.bold = true}},
                 {.text = " of a conversation that fills most of a screen's width with its words"}});
        }
    }
    size_t size() const override { return rows.size(); }
    const Line& row(size_t index) const override { return rows[index]; }
    uint64_t generation() const override { return 1; }
};

// From a key to the terminal: one character more in the composer, the rest as it was.
void TypedCharacter(benchmark::State& state) {
    test::Terminal terminal({.columns = 200, .rows = 60});
    auto screen = *Screen::open(terminal.fd(), terminal.fd());
    LongConversation conversation;
    std::string text;
    for (auto _ : state) {
        // Grows from 1 to 101 characters, then starts again from an empty line, so the text stays
        // within the 200 columns.
        text = text.size() > 100 ? "" : text + "x";
        while (screen->busy()) (void)screen->write_more();
        screen->paint({.conversation = &conversation,
                       .bottom = {{{.text = "> " + text}}, {{.text = "footer"}}},
                       .cursor = Cursor{static_cast<int>(text.size()) + 2, 0}});
    }
}
BENCHMARK(TypedCharacter)->Unit(benchmark::kMicrosecond);

// A row more at the end, as while an answer streams.
void StreamedRow(benchmark::State& state) {
    test::Terminal terminal({.columns = 200, .rows = 60});
    auto screen = *Screen::open(terminal.fd(), terminal.fd());
    LongConversation conversation;
    // Moved out, so the conversation starts empty and gets its rows back one for each frame.
    std::vector<Line> rest = std::move(conversation.rows);
    for (auto _ : state) {
        // After all 100,000 rows it starts over, and that one frame shows a conversation of a
        // single row.
        if (conversation.rows.size() == rest.size()) conversation.rows.clear();
        conversation.rows.push_back(rest[conversation.rows.size()]);
        while (screen->busy()) (void)screen->write_more();
        screen->paint({.conversation = &conversation,
                       .bottom = {{{.text = "> "}}, {{.text = "footer"}}},
                       .cursor = Cursor{2, 0}});
    }
}
BENCHMARK(StreamedRow)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::tui
