#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

using Clock = std::chrono::steady_clock;

// `zelk ask` with a declared connection, as a person waits for it: until the model has the request, and until
// the answer is there.
void ask(benchmark::State& state, const test::ModelAnswer& answer, int sessions = 0) {
    std::atomic<Clock::time_point> asked;
    test::ModelServer model([&](const test::ModelRequest&) {
        asked = Clock::now();
        return answer;
    });
    test::Program zelk;
    test::use_model(zelk.home, model.url("/v1"));
    test::write_many_sessions(zelk.home / ".zelk", sessions);
    if (sessions) (void)zelk.run({"sessions", "--all"});  // now the index knows them
    Command command = zelk.command({"ask", "hello"});
    command.out = Command::Stream::null;
    double first = 0;
    for (auto _ : state) {
        auto start = Clock::now();
        if (!run(command, {})->end.ok()) state.SkipWithError("it failed");
        first += std::chrono::duration<double, std::milli>(asked.load() - start).count();
    }
    rusage used{};
    ::getrusage(RUSAGE_CHILDREN, &used);  // of the largest child so far
    state.counters["request_ms"] = first / static_cast<double>(state.iterations());
    state.counters["peak_MiB"] = static_cast<double>(used.ru_maxrss) / 1024;
}
BENCHMARK_CAPTURE(ask, short_answer, {.text = "Hi."})->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(ask, beside_10000_sessions, {.text = "Hi."}, 10'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(ask, six_MiB_in_50000_events, test::flood(6 << 20, 50'000))
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace zelk
