#include <benchmark/benchmark.h>

#include "app/state/project_list.h"
#include "app/state/test_window.h"
#include "app/state/threads.h"

namespace zelk::app {
namespace {

// A stored conversation, each turn with a call, from the click until all of it is there.
void window_opens_thread(benchmark::State& state) {
    TestWindow window;
    const std::string id =
        test::write_long_session(window.home / "work", conversation::Surface::acp, state.range(0));
    window.open();
    window.until([&] { return window.until_ready() && find_sidebar_thread(*window.app, id); });
    for (auto _ : state) {
        select_thread(*window.app, id);
        window.until([&] { return current_thread(*window.app) && window.shown().loaded; });
        state.PauseTiming();
        open_new_task(*window.app);
        close_thread(*window.app, id);
        window.app->backstage->engines.wait_for_endings(Cancel::never());
        window.until_ready();  // a person looks for a moment before the next click
        state.ResumeTiming();
    }
    window.close();
}
BENCHMARK(window_opens_thread)
    ->Arg(20)
    ->Arg(2000)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace zelk::app
