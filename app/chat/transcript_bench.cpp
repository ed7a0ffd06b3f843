#include <benchmark/benchmark.h>

#include "app/assets/assets.h"
#include "app/settings/providers_page.h"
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

}  // namespace
}  // namespace zelk::app
