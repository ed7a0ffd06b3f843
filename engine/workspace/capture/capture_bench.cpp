#include <benchmark/benchmark.h>

#include "base/process/child.h"
#include "engine/workspace/capture/capture.h"
#include "tests/temp_folder.h"

namespace zelk::workspace {
namespace {

// In a repository of 90,000 files, of which that many change between two captures.
void Captures(benchmark::State& state) {
    const test::TempFolder project, home;
    const test::TempEnvironment environment("ZELK_HOME", (home / "zelk").c_str());
    for (int i = 0; i < 90'000; ++i)
        project.write("f" + std::to_string(i / 300) + "/" + std::to_string(i), std::to_string(i));
    (void)run(
        {.argv = {"sh", "-c", "git init -q; git add .; git -c user.name=a -c user.email=a@b commit -qm a"},
         .cwd = project.path()},
        {});
    const CaptureRequest request{.session_id = "s", .root = project.path(), .trigger_tool = {}};
    auto capture = [&] {
        const CaptureResult result = capture_workspace(request, Cancel());
        if (result.status != CaptureStatus::complete) state.SkipWithError("it isn't complete");
    };
    capture();
    capture();
    int round = 0;
    for (auto _ : state) {
        state.PauseTiming();
        ++round;
        for (int i = 0; i < state.range(0); ++i)
            project.write("f" + std::to_string(i) + "/" + std::to_string(i * 300), std::to_string(round));
        state.ResumeTiming();
        capture();
    }
}
BENCHMARK(Captures)->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::workspace
