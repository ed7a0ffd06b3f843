/*
 * Measures what the agent itself costs for each tool step, with no network in the way. A scripted
 * model builds the request body for every question it gets and replies at once with another tool
 * call, until the turn has had its 50 steps. The benchmark puts a history of a chosen size behind
 * the session, runs a whole turn through run_prompt and reports the time for one step.
 */
#include <benchmark/benchmark.h>

#include "engine/tools/answer.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

constexpr int kSteps = 50;

// Writes each request as a real connection would, and answers with one more call at once.
class BusyModel : public test::ScriptedProvider {
public:
    // The wrapped provider is used for its request_body() alone, so the cost of writing a request
    // counts but nothing is sent.
    explicit BusyModel(std::shared_ptr<providers::Provider> wire)
        : ScriptedProvider({}), wire_(std::move(wire)) {}

    providers::ModelResult send_chat(const providers::ModelRequest& request,
                                     const providers::ResolvedCredential&,
                                     const std::function<void(const providers::StreamEvent&)>&,
                                     const Cancel&) override {
        auto body = wire_->request_body(request);
        benchmark::DoNotOptimize(body);
        providers::ModelReply reply;
        // Questions 1 to 50 get a tool call and question 51 ends the turn; the next turn takes 52
        // to 102. The count runs on across turns, so this holds as long as each turn asks exactly
        // 51 times.
        if (++asked_ % (kSteps + 1) == 0) {
            reply.message.text = "Done.";
            reply.stop_reason = providers::ModelReply::Stop::stop;
            return reply;
        }
        reply.message.tool_calls.push_back({.id = "call-" + std::to_string(asked_), .name = "note"});
        reply.stop_reason = providers::ModelReply::Stop::tool_calls;
        reply.usage = {.input = 1000, .output = 10};
        return reply;
    }

private:
    std::shared_ptr<providers::Provider> wire_;
    int asked_ = 0;
};

// What a turn adds to each step, with a conversation of that many KiB behind it.
void StepOfATurn(benchmark::State& state) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    AgentSession session;
    test::use_local_model(session);
    session.route.provider = std::make_shared<BusyModel>(
        providers::select_provider(session.route.model.provider, session.settings));
    tools::Tool note;
    note.definition.name = "note";
    note.prepare = [](const ToolCall& call, const tools::ToolContext&) {
        return Result<tools::Prepared>(
            tools::make_run({.call_id = call.id, .tool = "note", .read_only = true},
                            [](auto&) { return tools::answer(std::string(500, 'n')); }));
    };
    session.setup.tools = std::make_shared<const std::vector<tools::Tool>>(std::vector{note});
    conversation::Turn before;
    before.user.text = "Before.";
    // One step for each KiB: an argument of 1000 gives 1000 calls with 1024 bytes of output each.
    for (int i = 0; i < state.range(0); ++i) {
        ToolStep step;
        std::string id = "old-" + std::to_string(i);
        step.assistant.tool_calls.push_back({.id = id, .name = "note"});
        ToolResult result;
        result.call_id = id;
        result.tool_name = "note";
        result.output.assign(1024, 'o');
        step.tool_results.push_back(std::move(result));
        before.execution.tool_steps.push_back(std::move(step));
    }
    const History history = {std::make_shared<const HistoryEntry>(before)};
    auto store = sessions::OpenSession::create_or_open({.workspace = home.path()});
    session.store = std::move(*store);

    TurnHost host;
    PromptBegun begun;
    begun.prompt.text = "Go on.";
    for (auto _ : state) {
        // Without this, what one turn leaves in the history could make the next one dearer.
        session.dialogue.history = history;
        TurnEnd end = run_prompt(session, begun, host, Cancel::never());
        if (end.outcome != TurnEnd::Outcome::completed) state.SkipWithError(end.finish_reason.c_str());
    }
    // The rate is steps per second and kInvert turns it over: a turn of 10 ms gives 5000 steps a
    // second, shown as 200 microseconds a step.
    state.counters["step"] = benchmark::Counter(
        kSteps, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(StepOfATurn)->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::agent
