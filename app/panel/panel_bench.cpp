#include <benchmark/benchmark.h>

#include "app/assets/assets.h"
#include "app/panel/panel.h"
#include "app/settings/providers_page.h"
#include "app/window/main_window.h"
#include "app/window/root_view.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

// What a frame costs with the panel closed (0), and with it open beside a task of 5,000 calls and 500 changed
// files: the difference is the panel's.
void panel_draws(benchmark::State& state) {
    use_carried_fonts();
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    auto main = ui::Entity<MainWindow>::make();
    auto store = background::AppStore::open("/nowhere");
    auto window = application->open({}, ui::view_of(main, root_view));
    main.update([&](MainWindow& in, Cx&) {
        in.store = store.get();
        in.memory.of<SettingsMemory>().ready = true;
        ThreadState thread{.id = "t", .folder = "/tmp", .title = "T", .loaded = true};
        thread.items.emplace_back(UserMessage{"go on"});
        for (int i = 0; i < 5000; ++i)
            thread.items.emplace_back(ToolCallItem{
                .id = std::to_string(i),
                .name = "edit",
                .kind = "edit",
                .status = "completed",
                .diffs = {{"/tmp/src/file" + std::to_string(i % 500) + ".rs", "old\n", "new\n"}}});
        in.app.current_thread_id = "t";
        in.app.threads.emplace("t", std::move(thread));
        auto& panel = in.memory.of<PanelMemory>();
        panel.tabs = {{"review", {}}, {"files", {}}, {"folios", {}}, {"tasks", {}}};
        panel.shown = panel.tabs[0];
        panel.slide = ui::Slide(state.range(0) != 0);
    });
    window->pass_time(std::chrono::milliseconds(500));
    for (auto _ : state) {
        main.update([](MainWindow&, Cx& cx) { cx.notify(); });
        window->pass_time(std::chrono::milliseconds(16));
    }
    window.reset();
    main = {};
}
BENCHMARK(panel_draws)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->Iterations(200);

}  // namespace
}  // namespace zelk::app
