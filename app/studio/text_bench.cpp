/*
 * Times how text documents open, take typing and scroll in a drawn window, and how fast Markdown
 * is read without one. Studio opens a file from its home folder in the panel and waits for an
 * element by its id, which marks the moment the text shows. Documents are generated, so no sample
 * files are needed.
 */
#include <benchmark/benchmark.h>

#include "app/files/files_tab.h"
#include "app/markdown/document.h"
#include "app/panel/panel.h"
#include "app/window/bench_window.h"

namespace zelk::app {
namespace {

std::string large_markdown() {
    std::string text;
    // Stops about 1000 bytes short of 2 MiB, more than one section takes. A longer file would be
    // cut and opened read-only by load_text_document(), and a different thing would be timed.
    for (int i = 0; text.size() < (2 << 20) - 1000; ++i)
        text += "## Section " + std::to_string(i) +
                "\n\nSome *words* about `it`, with [a link](https://example.com/" + std::to_string(i) +
                ") and more of them until the line is as long as lines are in most documents.\n\n- one\n- "
                "two\n\n";
    return text;
}

struct Studio : DrawnWindow {
    Studio() {
        main.cell().value.memory.of<PanelMemory>().slide = ui::Slide(true);
        window->pass_time(std::chrono::milliseconds(500));
    }
    void open(const std::string& name) {
        main.update([&](MainWindow& in, Cx& cx) { open_in_panel(in, cx, home / name); });
    }
    void wait_for(std::string_view id) {
        // The id can't be found until the view with its text has been drawn.
        window->wait_for([&] { return window->find(id) != nullptr; });
    }
};

// From the click on a file of 2 MiB to its text: as read (0), and in the editor (1).
void document_opens(benchmark::State& state) {
    Studio studio;
    const bool writes = state.range(0) != 0;
    int n = 0;
    for (auto _ : state) {
        state.PauseTiming();
        // A new name each round (1.md, 2.md), so that no document is open already. The ending
        // picks the view: .md starts as read, .html in the editor.
        const std::string name = std::to_string(++n) + (writes ? ".html" : ".md");
        studio.home.write(name, large_markdown());
        state.ResumeTiming();
        studio.open(name);
        studio.wait_for(writes ? "tx-source" : "tx-read-pane");
    }
}
BENCHMARK(document_opens)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->Iterations(8);

// A letter in the middle of it, with the frame that follows.
void letter_is_typed(benchmark::State& state) {
    Studio studio;
    studio.home.write("a.html", large_markdown());
    studio.open("a.html");
    studio.wait_for("tx-source");
    studio.window->focus(studio.window->focused());
    const auto box = *studio.window->box_of("tx-source");
    studio.window->press({box.x + 40, box.y + 40});
    studio.window->release({box.x + 40, box.y + 40});
    for (auto _ : state) studio.window->type("x");
}
BENCHMARK(letter_is_typed)->Unit(benchmark::kMicrosecond)->Iterations(200);

// A notch of the wheel over lines that are each longer than a screen, as programs write SVG.
void long_lines_scroll(benchmark::State& state) {
    Studio studio;
    std::string text;
    // Line i is filled until the whole text reaches (i + 1) * 15,000 bytes. That makes 100 lines
    // of about 15,000 bytes, 1.5 MB in all, which stays below the size at which a document is cut.
    for (int i = 0; i < 100; ++i) {
        text += "<path d=\"M0 0";
        while (text.size() < (static_cast<size_t>(i) + 1) * 15'000) text += " L12.34 56.78";
        text += "\"/>\n";
    }
    studio.home.write("a.html", text);
    studio.open("a.html");
    studio.wait_for("tx-source");
    const auto box = *studio.window->box_of("tx-source");
    for (auto _ : state) studio.window->wheel({box.x + 40, box.y + 40}, {0, -1});
}
BENCHMARK(long_lines_scroll)->Unit(benchmark::kMicrosecond)->Iterations(100);

void markdown_is_read(benchmark::State& state) {
    // Made before the loop, so just the reading is timed.
    const std::string text = large_markdown();
    for (auto _ : state) benchmark::DoNotOptimize(read_markdown(text));
}
BENCHMARK(markdown_is_read)->Unit(benchmark::kMillisecond)->Iterations(8);

}  // namespace
}  // namespace zelk::app
