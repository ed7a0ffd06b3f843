/*
 * Two benchmarks time a session store on a home folder of its own: one for logging a step of a
 * turn that is already large, one for opening and loading a long history. Both reach the store
 * through open(), which puts each session into the same workspace, and a Home must exist before
 * that call, since it sets ZELK_HOME.
 */
#include <benchmark/benchmark.h>

#include "engine/sessions/open_session.h"
#include "tests/prepared_home.h"

namespace zelk::sessions {
namespace {

ToolStep step(size_t number, size_t bytes) {
    std::string id = "call-" + std::to_string(number);
    ToolStep step;
    step.assistant.text = "Let me look at that file.";
    step.assistant.tool_calls.push_back(
        {.id = id, .name = "read_file", .arguments_json = R"({"path":"src/main.cpp"})"});
    ToolResult& result = step.tool_results.emplace_back();
    result.call_id = id;
    result.tool_name = "read_file";
    // Whole lines are added until the size is reached, so the output can run past `bytes` by part
    // of a line.
    for (size_t line = 0; result.output.size() < bytes; ++line)
        result.output += "    \"line\" " + std::to_string(line) + " of the file\n";
    result.created_at_ms = 1'700'000'000'000 + static_cast<int64_t>(number);
    return step;
}

struct Home {
    test::TempFolder folder;
    // Declared after the folder because its initializer takes the folder's path.
    test::TempEnvironment zelk_home{"ZELK_HOME", folder.path().c_str()};
};

std::unique_ptr<OpenSession> open(SessionSelector selector) {
    selector.workspace = "/work";
    return std::move(*OpenSession::create_or_open(selector));
}

// What storing adds to a step of a turn that has 100 KB already.
void record_after_a_step(benchmark::State& state) {
    Home home;
    auto session = open({});
    Turn turn;
    turn.user.text = "Look around";
    size_t number = 0;
    for (auto _ : state) {
        state.PauseTiming();
        // Refills to 40 steps when 50 are reached, so the timed calls see 41 to 50 steps, or about
        // 100 to 125 KB of output.
        if (turn.execution.tool_steps.size() % 50 == 0) {
            turn.execution.tool_steps.clear();
            (void)session->begin_turn(turn.user, false);
            while (turn.execution.tool_steps.size() < 40)
                turn.execution.tool_steps.push_back(step(number++, 2500));
            (void)session->record(turn);
        }
        turn.execution.tool_steps.push_back(step(number++, 2500));
        state.ResumeTiming();
        if (!session->record(turn)) state.SkipWithError("not recorded");
    }
}
BENCHMARK(record_after_a_step)->Unit(benchmark::kMicrosecond)->Iterations(2000);

// 10,000 turns with a tool call each: 30 MB of log.
void load_a_long_history(benchmark::State& state) {
    Home home;
    const std::string id = test::write_long_session("/work", Surface::interactive, 10'000);
    for (auto _ : state) {
        // Closed again at the end of each round, as the next one needs its lock.
        auto session = open({.kind = SessionSelector::Kind::by_id, .id = id});
        auto loaded = session->load();
        if (!loaded || loaded->history.size() != 10'000) state.SkipWithError("not loaded");
    }
}
BENCHMARK(load_a_long_history)->Unit(benchmark::kMillisecond)->Iterations(5);

}  // namespace
}  // namespace zelk::sessions
