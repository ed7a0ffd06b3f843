#include <benchmark/benchmark.h>

#include "engine/sessions/open_session.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk {
namespace {

// From the start of the process until the end of a long conversation shows.
void resume_shows(benchmark::State& state) {
    test::Program zelk;
    zelk.home.write(".zelk/settings.json",
                    R"({"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
                    R"("protocol":"openai-chat-completions","auth":{"type":"none"},)"
                    R"("base_url":"http://127.0.0.1:9/v1"}}})");
    test::TempEnvironment home("ZELK_HOME", (zelk.home / ".zelk").c_str());
    auto store =
        *sessions::OpenSession::create_or_open({.workspace = zelk.home.path(), .host = Surface::interactive});
    for (int i = 1; i <= state.range(0); ++i) {
        Turn turn{.user = {.text = "question " + std::to_string(i)}, .assistant = {.text = "An answer."}};
        ToolCall call{.id = "call" + std::to_string(i), .name = "read_file"};
        ToolResult result{.call_id = call.id, .tool_name = call.name, .output = std::string(2000, 'x')};
        turn.execution.tool_steps.push_back({{.tool_calls = {call}}, {std::move(result)}});
        if (!store->begin_turn(turn.user, false) || !store->end_turn(turn))
            return state.SkipWithError("the session can't be written");
    }
    (void)store->close();
    const std::string last = "question " + std::to_string(state.range(0));
    for (auto _ : state) {
        test::Terminal terminal(zelk.command({"--resume", store->id()}), {});
        if (!terminal.shows(last)) state.SkipWithError("it never shows");
        state.PauseTiming();
        terminal.type("\x04");
        terminal.wait_for_end();
        state.ResumeTiming();
    }
}
BENCHMARK(resume_shows)->Arg(10)->Arg(10000)->Iterations(5)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk
