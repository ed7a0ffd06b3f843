/*
 * Measures two costs of the chat window: adding to a long answer while it streams, and typing a
 * letter over a very long task. Both fill a DrawnWindow with made-up items first, outside the
 * timed loop, and then time updates or key presses. The argument picks the variant: prose or code
 * in the first, find bar or palette in the second.
 */
#include <benchmark/benchmark.h>

#include "app/chat/chat_memory.h"
#include "app/chat/find_bar.h"
#include "app/window/actions.h"
#include "app/window/bench_window.h"
#include "app/window/palette.h"

namespace zelk::app {
namespace {

constexpr std::string_view kProse =
    "The list is **drawn twice** in one frame: once by `Canvas::fill`, and once more by its rows. "
    "That costs little while it is short, and a lot later.\n\n- first the rows\n- then [the "
    "look](https://a.b/c)\n\n";
constexpr std::string_view kCode =
    "    for (const Row& row : rows) canvas.fill(row.box, \"surface\", 0.5);  // each\n";

// What one more piece of an answer costs that is 50 KB long already: views, layout and the plan to paint.
void answer_streams(benchmark::State& state) {
    DrawnWindow drawn;
    const bool code = state.range(0) != 0;
    // The fence is opened and never closed, so each piece added later still falls inside the code
    // block.
    std::string text = code ? "```cpp\n" : "";
    while (text.size() < 50'000) text += code ? kCode : kProse;
    drawn.show({UserMessage{"go on"}, AgentMessage{std::move(text)}});
    drawn.update([](MainWindow& in, Cx&) { in.app.threads["t"].running = true; });
    const std::string_view more = code ? kCode : kProse;
    // Walks through the sample in pieces of 8 bytes and starts over at its end. A sample of 20
    // bytes would give 0, 8, 16 and 0 again, with 4 bytes in the last piece.
    size_t at = 0;
    for (auto _ : state) {
        drawn.update([&](MainWindow& in, Cx&) {
            std::get<AgentMessage>(in.app.threads["t"].items[1]).text += more.substr(at, 8);
            at = at + 8 < more.size() ? at + 8 : 0;
        });
    }
}
// With a fixed 200 rounds, at most 1,600 bytes are added, so the answer stays near its starting
// size throughout.
BENCHMARK(answer_streams)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->Iterations(200);

// What a letter costs in a task of 2,000 turns, in a window that shows all of them and lists 200 tasks: one
// in the find bar, or in the palette.
void long_task_takes_a_letter(benchmark::State& state) {
    DrawnWindow drawn;
    install_actions(*drawn.application, drawn.main);
    std::vector<TranscriptItem> items;
    std::map<size_t, uint64_t> seconds;
    drawn.main.update([&](MainWindow& in, Cx& cx) {
        connect_find(in, cx);
        connect_palette(in, cx);
        for (int i = 0; i < 2000; ++i) {
            // Durations are keyed by the index of the question's item. A turn has 12 items, so the
            // keys are 0, 12, 24 and so on, up to 24,000 items in all.
            seconds[items.size()] = 9;
            items.emplace_back(UserMessage{"question " + std::to_string(i)});
            for (int call = 0; call < 10; ++call)
                items.emplace_back(ToolCallItem{.id = std::to_string(i) + "-" + std::to_string(call),
                                                .name = "read",
                                                .kind = "read",
                                                .status = "completed",
                                                .raw_input = R"({"path":"src/a.cpp"})"});
            items.emplace_back(AgentMessage{std::string(kProse)});
        }
        // Without this the plan would hold just the latest turns, and the length of the task would
        // hardly count.
        in.memory.of<ChatMemory>().shown_turns["t"] = 2000;
        in.app.projects = {{.path = "/tmp", .name = "tmp", .threads = {}}};
        for (int i = 0; i < 200; ++i)
            in.app.projects[0].threads.push_back(
                {.id = std::to_string(i), .title = "Task " + std::to_string(i)});
    });
    drawn.show(std::move(items), std::move(seconds));
    drawn.window->key(state.range(0) == 0 ? "ctrl-f" : "ctrl-shift-p");
    for (auto _ : state) {
        drawn.window->type("t");
        drawn.window->pass_time(kFrame);
        state.PauseTiming();
        // Takes the letter out again with the clock stopped, so each round types into an empty
        // field.
        drawn.window->key("backspace");
        state.ResumeTiming();
    }
}
BENCHMARK(long_task_takes_a_letter)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->Iterations(50);

}  // namespace
}  // namespace zelk::app
