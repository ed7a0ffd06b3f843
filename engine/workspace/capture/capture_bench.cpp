/*
 * Measures how long a capture of a large repository takes when none or ten of its files have
 * changed since the last, with the changes made while the clock stands still.
 */
#include <benchmark/benchmark.h>

#include "engine/workspace/capture/capture.h"
#include "tests/large_repository.h"

namespace zelk::workspace {
namespace {

// In a repository of 90,000 files, of which that many change between two captures.
void Captures(benchmark::State& state) {
    const auto& project = test::LargeRepository::get();
    const test::TempFolder home;
    const test::TempEnvironment environment("ZELK_HOME", (home / "zelk").c_str());
    const CaptureRequest request{.session_id = "s", .root = project.path(), .trigger_tool = {}};
    auto capture = [&] {
        const CaptureResult result = capture_workspace(request, Cancel());
        if (result.status != CaptureStatus::complete) state.SkipWithError("it isn't complete");
    };
    // The store is made here, outside the loop, so that the rounds measure only captures that
    // build on an earlier one.
    capture();
    capture();
    int round = 0;
    for (auto _ : state) {
        state.PauseTiming();
        ++round;
        project.change(static_cast<int>(state.range(0)), round);
        state.ResumeTiming();
        capture();
    }
}
// Wall time, because the work of git in a child process wouldn't show in this one's CPU time.
BENCHMARK(Captures)->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::workspace
