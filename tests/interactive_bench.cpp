#include <benchmark/benchmark.h>

#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

// From the start of the process until the end of a long conversation shows.
void resume_shows(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, "http://127.0.0.1:9/v1");
    test::TempEnvironment home("ZELK_HOME", (zelk.home / ".zelk").c_str());
    const std::string id = test::write_long_session(zelk.home.path(), Surface::interactive, state.range(0));
    const std::string last = "question " + std::to_string(state.range(0));
    for (auto _ : state) {
        test::Terminal terminal(zelk.command({"--resume", id}), {});
        if (!terminal.shows(last)) state.SkipWithError("it never shows");
        state.PauseTiming();
        terminal.type("\x04");
        terminal.wait_for_end();
        state.ResumeTiming();
    }
}
BENCHMARK(resume_shows)->Arg(10)->Arg(10000)->Iterations(5)->Unit(benchmark::kMillisecond)->UseRealTime();

// From "/exit" in a session that rests to the end of the process.
void exits_at_rest(benchmark::State& state) {
    test::Program zelk;
    test::use_model(zelk.home, "http://127.0.0.1:9/v1");
    for (auto _ : state) {
        state.PauseTiming();
        test::Terminal terminal(zelk.command({}), {});
        if (!terminal.shows(" · tiny")) state.SkipWithError("it never shows");
        state.ResumeTiming();
        terminal.type("/exit\r");
        terminal.wait_for_end();
    }
}
BENCHMARK(exits_at_rest)->Iterations(20)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk
