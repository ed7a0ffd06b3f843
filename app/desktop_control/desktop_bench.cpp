#include <benchmark/benchmark.h>

#include <thread>

#include "app/desktop_control/computer_use.h"
#include "app/desktop_control/overlay.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/process/identity.h"
#include "base/process/own_forms.h"
#include "tests/desktop_room/desktop_room.h"

namespace zelk::app {
namespace {

// A 4K screen with a dialog; the worker runs already.
void desktop_step(benchmark::State& state, const char* step) {
    const test::TempFolder home;
    const test::TempEnvironment folder("ZELK_HOME", home.path().c_str());
    const test::DesktopRoom room(3840, 2160);
    const Child dialog = room.ask("A question");
    const auto input = json::Document::parse(step);
    const auto use = [&] { return use_desktop(input->root(), Cancel::never()).starts_with(R"({"ok":true)"); };
    bool worked = use();
    for (auto _ : state) worked = use() && worked;
    if (!worked) state.SkipWithError("it failed");
    stop_desktop_workers();
}
#define STEP(name, json) \
    BENCHMARK_CAPTURE(desktop_step, name, json)->Unit(benchmark::kMillisecond)->UseRealTime()
STEP(inspect_state, R"({"action":"inspect_state"})");
STEP(click, R"({"action":"click","x":0.01,"y":0.01})");
STEP(screenshot, R"({"action":"screenshot"})");

// What is drawn over a 4K screen while the pointer moves there, as a share of a core.
void overlay_moves(benchmark::State& state) {
    const test::DesktopRoom room(3840, 2160);
    auto overlay =
        Child::start({.argv = {environment_variable("ZELK_PROGRAM").data(), std::string(kOverlayForm)},
                      .in = Command::Stream::pipe});
    if (!overlay) return state.SkipWithError("it doesn't start");
    const auto cpu = [&] { return process_status(overlay->pid())->cpu_time; };
    std::chrono::nanoseconds used{};
    double seconds = 0;
    for (auto _ : state) {
        const auto before = cpu();
        const auto began = std::chrono::steady_clock::now();
        for (const char* command :
             {R"({"op":"move","x":0.1,"y":0.1})", R"({"op":"move","x":0.9,"y":0.8})",
              R"({"op":"move","x":0.2,"y":0.7})", R"({"op":"click","x":0.5,"y":0.2})"}) {
            dprintf(overlay->in().get(), "%s\n", command);
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
        }
        used += cpu() - before;
        seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
    }
    state.counters["percent"] = 100 * std::chrono::duration<double>(used).count() / seconds;
}
BENCHMARK(overlay_moves)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

}  // namespace
}  // namespace zelk::app
