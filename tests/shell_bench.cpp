#include <benchmark/benchmark.h>

#include "base/process/child.h"
#include "engine/tools/shell/shell_tool.h"
#include "tests/run_tool.h"

namespace zelk {
namespace {

// What a call adds to its command: one that does nothing, by the tool and started directly.
void by_the_tool(benchmark::State& state, const char* arguments) {
    tools::Tool tool = tools::shell_tool();
    test::run_tool(tool, "/", arguments);  // the login shell is looked at once
    for (auto _ : state)
        if (test::run_tool(tool, "/", arguments).result.failed) state.SkipWithError("it failed");
}
BENCHMARK_CAPTURE(by_the_tool, clean, R"({"action":"run","command":":","profile":"clean"})")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(by_the_tool, user, R"({"action":"run","command":":"})")
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

void directly(benchmark::State& state) {
    for (auto _ : state)
        if (!run({.argv = {"/bin/bash", "--noprofile", "--norc", "-c", ":"}}, {})->end.ok())
            state.SkipWithError("it failed");
}
BENCHMARK(directly)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
}  // namespace zelk
