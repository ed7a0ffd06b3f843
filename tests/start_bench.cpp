#include <benchmark/benchmark.h>

#include "tests/program.h"

namespace zelk {
namespace {

// The whole life of the process, beside that of a program that does nothing.
void start_and_end(benchmark::State& state, const Command& command) {
    for (auto _ : state) {
        if (!run(command, {})->end.ok()) state.SkipWithError("it failed");
    }
}
BENCHMARK_CAPTURE(start_and_end, version, test::Program().command({"--version"}))
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(start_and_end, completion, test::Program().command({"completion", "bash"}))
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(start_and_end, status, test::Program().command({"status"}))
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(start_and_end, memory_list, test::Program().command({"memory", "list"}))
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(start_and_end, tides_list, test::Program().command({"tides", "list"}))
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(start_and_end, nothing, Command{.argv = {"/bin/true"}})
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

}  // namespace
}  // namespace zelk
