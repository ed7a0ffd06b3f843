/*
 * Measures what it costs to build a model request: the first of a turn, each further step, and the
 * gathering of the person's words from a long history. All of them use a Fixture, a session in a
 * temporary home whose history is one turn of many tool steps. Failing calls end a run with an
 * error instead of a time.
 */
#include <benchmark/benchmark.h>

#include "engine/agent/conversation/request_items.h"
#include "engine/agent/conversation/tool_steps.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

// A session of that many KB in a workspace with instructions.
struct Fixture {
    // Each step holds 4096 bytes of output, so 100 KB make 25 steps and 1000 KB make 250, all in a
    // single past turn.
    explicit Fixture(int64_t kilobytes) {
        home.write("work/AGENTS.md", std::string(4000, 'x'));
        home.write("work/project/AGENTS.md", std::string(4000, 'x'));
        session.setup.workspace_root = home / "work/project";
        session.route.model.model = "m";
        conversation::Turn turn{.user = {.text = "Go."}, .assistant = {.text = "Done."}};
        for (int64_t i = 0; i < kilobytes / 4; ++i) {
            std::string id = "call_" + std::to_string(i);
            ToolResult result{.call_id = id, .tool_name = "read_file"};
            result.output = std::string(4096, 'o');
            turn.execution.tool_steps.push_back(
                {AssistantMessage{.text = "Next.", .tool_calls = {{.id = id, .name = "read_file"}}},
                 {result}});
        }
        session.dialogue.history.push_back(std::make_shared<const HistoryEntry>(std::move(turn)));
        session.settings = test::with_settings();
        session.access = std::make_shared<policy::Access>(session.settings, PermissionMode::ask);
    }
    test::TempFolder home;
    // Needs the folder's path, so it has to be declared after it. Both come before the settings
    // are made in the constructor's body, which thus runs with the temporary home.
    test::TempEnvironment variable{"HOME", home.path().c_str()};
    AgentSession session;
    test::ScriptedHost host;
    Cancel cancel;
};

// The first request of a turn, from nothing; `first`: of a process.
void BM_BeginRequest(benchmark::State& state) {
    Fixture fixture(state.range(0));
    for (auto _ : state) {
        // Inside the timed loop, so its cost counts. Without it only the very first round starts
        // with no memory, and the others reuse what that one left.
        if (state.range(1)) fixture.session.dialogue.memory.reset();
        RunningTurn turn{.session = fixture.session, .host = fixture.host, .cancel = fixture.cancel};
        begin_request(turn, false);
        turn.log.messages.push_back(UserMessage{.content = {.text = "And now?"}});
        if (!prepare_request_items(turn)) state.SkipWithError("no request");
        benchmark::DoNotOptimize(turn.draft.request);
    }
}
BENCHMARK(BM_BeginRequest)
    ->ArgNames({"KB", "first"})
    ->ArgsProduct({{100, 1000}, {0, 1}})
    ->Unit(benchmark::kMicrosecond);

// What each further step adds to the request.
void BM_NextStep(benchmark::State& state) {
    Fixture fixture(100);
    // One turn serves all rounds and grows with each, unlike in the benchmark above.
    RunningTurn turn{.session = fixture.session, .host = fixture.host, .cancel = fixture.cancel};
    begin_request(turn, false);
    turn.log.messages.push_back(UserMessage{.content = {.text = "And now?"}});
    for (auto _ : state) {
        ToolResult result{.call_id = "1", .tool_name = "shell"};
        result.output = std::string(4096, 'o');
        // Taken before the two messages are added, so that the span handed to the record holds
        // just this answer and its result, and never the prompt.
        size_t recorded = turn.log.messages.size();
        turn.log.messages.push_back(AssistantMessage{.tool_calls = {{.id = "1", .name = "shell"}}});
        turn.log.messages.push_back(std::move(result));
        if (!add_to_record(turn.log.record.execution, std::span(turn.log.messages).subspan(recorded)) ||
            !prepare_request_items(turn))
            state.SkipWithError("no request");
    }
}
// The number is fixed because the request grows with each round, by about 4 MB over a thousand. A
// number chosen by the library would change what is measured.
BENCHMARK(BM_NextStep)->Iterations(1000)->Unit(benchmark::kMicrosecond);

// What a safety review may trust, after that many turns.
void BM_PersonsWords(benchmark::State& state) {
    Fixture fixture(4);
    conversation::Turn turn{.user = {.text = "Now do the next thing."}, .assistant = {.text = "Done."}};
    const auto entry = std::make_shared<const HistoryEntry>(std::move(turn));
    // The fixture's own turn stays the first; the other 9999 places share one entry, so the
    // history is long but takes little memory.
    fixture.session.dialogue.history.resize(static_cast<size_t>(state.range(0)), entry);
    const RunningTurn running{.session = fixture.session, .host = fixture.host, .cancel = fixture.cancel};
    for (auto _ : state) benchmark::DoNotOptimize(persons_words(running));
}
BENCHMARK(BM_PersonsWords)->Arg(10000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::agent
