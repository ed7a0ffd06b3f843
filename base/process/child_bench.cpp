#include <benchmark/benchmark.h>

#include <cstring>

#include "base/process/child.h"

namespace zelk {
namespace {

// What a tool call waits for before its command runs, in a process that holds this many MiB.
void start_a_child(benchmark::State& state) {
    std::vector<char> memory(static_cast<size_t>(state.range(0)) << 20);
    std::memset(memory.data(), 1, memory.size());
    for (auto _ : state) {
        auto child = Child::start({.argv = {"/bin/true"}, .out = Command::Stream::pipe});
        state.PauseTiming();
        child->wait().value();
        state.ResumeTiming();
    }
}
BENCHMARK(start_a_child)->Arg(1)->Arg(1024)->Iterations(500)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
}  // namespace zelk
