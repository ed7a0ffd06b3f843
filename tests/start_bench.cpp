/*
 * Measures how long a process takes from start to end, for several commands and for /bin/true,
 * which shows what starting any process costs.
 */
#include <benchmark/benchmark.h>

#include "tests/program.h"

namespace zelk {
namespace {

void run_to_its_end(benchmark::State& state, const Command& command) {
    for (auto _ : state)
        if (!run(command, {})->end.ok()) state.SkipWithError("it failed");
}

// The whole life of the process, beside that of a program that does nothing.
void start_and_end(benchmark::State& state, std::vector<std::string> words) {
    // The program's folder is set up before the timed loop, so it isn't measured.
    const test::Program zelk;
    run_to_its_end(state, zelk.command(std::move(words)));
}
void nothing(benchmark::State& state) { run_to_its_end(state, {.argv = {"/bin/true"}}); }
BENCHMARK(nothing)->Name("start_and_end/nothing")->Unit(benchmark::kMicrosecond)->UseRealTime();

// Real time is used because the work happens in a child process.
#define COMMAND(name, ...) \
    BENCHMARK_CAPTURE(start_and_end, name, {__VA_ARGS__})->Unit(benchmark::kMicrosecond)->UseRealTime()
COMMAND(version, "--version");
COMMAND(completion, "completion", "bash");
COMMAND(status, "status");
COMMAND(theme, "theme");
COMMAND(memory_list, "memory", "list");
COMMAND(tides_list, "tides", "list");

}  // namespace
}  // namespace zelk
