#include <benchmark/benchmark.h>

#include "app/assets/assets.h"
#include "app/chat/chat_memory.h"
#include "app/chat/find_bar.h"
#include "app/settings/providers_page.h"
#include "app/window/actions.h"
#include "app/window/palette.h"
#include "app/window/root_view.h"
#include "ui/application.h"
#include "ui/window/window.h"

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
    use_carried_fonts();
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    auto main = ui::Entity<MainWindow>::make();
    auto store = background::AppStore::open("/nowhere");
    auto window = application->open({}, ui::view_of(main, root_view));
    const bool code = state.range(0) != 0;
    main.update([&](MainWindow& in, Cx&) {
        in.store = store.get();
        in.memory.of<SettingsMemory>().ready = true;
        ThreadState thread{.id = "t", .folder = "/tmp", .title = "T", .loaded = true, .running = true};
        std::string text = code ? "```cpp\n" : "";
        while (text.size() < 50'000) text += code ? kCode : kProse;
        thread.items = {UserMessage{"go on"}, AgentMessage{std::move(text)}};
        in.app.current_thread_id = "t";
        in.app.threads.emplace("t", std::move(thread));
    });
    window->pass_time(std::chrono::milliseconds(500));
    const std::string_view more = code ? kCode : kProse;
    size_t at = 0;
    for (auto _ : state) {
        main.update([&](MainWindow& in, Cx& cx) {
            std::get<AgentMessage>(in.app.threads["t"].items[1]).text += more.substr(at, 8);
            at = at + 8 < more.size() ? at + 8 : 0;
            cx.notify();
        });
        window->pass_time(std::chrono::milliseconds(16));
    }
    window.reset();
    main = {};
}
BENCHMARK(answer_streams)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->Iterations(200);

// What a letter costs in a task of 2,000 turns, in a window that shows all of them and lists 200 tasks: one
// in the find bar, or in the palette.
void long_task_takes_a_letter(benchmark::State& state) {
    use_carried_fonts();
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    auto main = ui::Entity<MainWindow>::make();
    auto store = background::AppStore::open("/nowhere");
    install_actions(*application, main);
    auto window = application->open({}, ui::view_of(main, root_view));
    main.update([&](MainWindow& in, Cx& cx) {
        in.store = store.get();
        in.memory.of<SettingsMemory>().ready = true;
        connect_find(in, cx);
        connect_palette(in, cx);
        ThreadState thread{.id = "t", .folder = "/tmp", .title = "T", .loaded = true};
        for (int i = 0; i < 2000; ++i) {
            thread.turn_durations[thread.items.size()] = 9;
            thread.items.emplace_back(UserMessage{"question " + std::to_string(i)});
            for (int call = 0; call < 10; ++call)
                thread.items.emplace_back(ToolCallItem{.id = std::to_string(i) + "-" + std::to_string(call),
                                                       .name = "read",
                                                       .kind = "read",
                                                       .status = "completed",
                                                       .raw_input = R"({"path":"src/a.cpp"})"});
            thread.items.emplace_back(AgentMessage{std::string(kProse)});
        }
        in.memory.of<ChatMemory>().shown_turns["t"] = 2000;
        in.app.current_thread_id = "t";
        in.app.threads.emplace("t", std::move(thread));
        in.app.projects = {{.path = "/tmp", .name = "tmp", .threads = {}}};
        for (int i = 0; i < 200; ++i)
            in.app.projects[0].threads.push_back(
                {.id = std::to_string(i), .title = "Task " + std::to_string(i)});
        cx.notify();
    });
    window->pass_time(std::chrono::milliseconds(500));
    window->key(state.range(0) == 0 ? "ctrl-f" : "ctrl-shift-p");
    for (auto _ : state) {
        window->type("t");
        window->pass_time(std::chrono::milliseconds(16));
        state.PauseTiming();
        window->key("backspace");
        state.ResumeTiming();
    }
    window.reset();
    main = {};
}
BENCHMARK(long_task_takes_a_letter)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->Iterations(50);

}  // namespace
}  // namespace zelk::app
