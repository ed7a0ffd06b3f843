#include <benchmark/benchmark.h>

#include "engine/agent/compaction/compact.h"
#include "engine/agent/compaction/notes_request.h"
#include "engine/tools/answer.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

// Calls a tool that answers 4 KB, so many times, with a window of 200,000 tokens.
class LongWork : public test::ScriptedProvider {
public:
    explicit LongWork(int64_t calls) : ScriptedProvider({}), calls_(calls) {
        info = {.id = "tiny", .context_window = 200'000, .max_output_tokens = 32'000};
    }
    Result<std::string> request_body(const providers::ModelRequest& request) const override {
        std::string text;
        for (const ModelMessage& message : request.messages) text += test::text_of(message) + "\n";
        return text;
    }
    providers::ModelResult send_chat(const providers::ModelRequest& request,
                                     const providers::ResolvedCredential&,
                                     const std::function<void(const providers::StreamEvent&)>&,
                                     const Cancel&) override {
        const std::string text = request.body.empty() ? *request_body(request) : request.body;
        const bool notes = text.contains(kNotesSystemText);
        (notes ? of_notes : of_work) += text.size();
        providers::ModelReply reply;
        reply.usage.input = text.size() / 4;
        reply.stop_reason = providers::ModelReply::Stop::stop;
        if (notes) {
            reply.message.text =
                "Turn in progress:\nIn between: Went on.\nFacts:\nF1 (T1): one\nEarlier:\nMuch.";
        } else if (done_ == calls_) {
            reply.message.text = "Done.";
        } else {
            reply.stop_reason = providers::ModelReply::Stop::tool_calls;
            reply.message.tool_calls = {
                {.id = "c" + std::to_string(++done_), .name = "look", .arguments_json = R"({"path":"a.c"})"}};
        }
        return reply;
    }
    uint64_t of_notes{}, of_work{};

private:
    const int64_t calls_;
    int64_t done_{};
};

struct Project {
    Project() {
        test::use_local_model(session);
        session.setup.base_prompt = "Help.";
        session.setup.workspace_root = home.path();
        tools::Tool look;
        look.definition.name = "look";
        look.prepare = [](const ToolCall& call, const tools::ToolContext&) {
            policy::Action action{.call_id = call.id, .tool = "look", .arguments_json = call.arguments_json};
            return Result<tools::Prepared>(tools::make_run(action, [](auto&) {
                std::string text;
                while (text.size() < 4096) text += "int a = 1; // a line of a file\n";
                return tools::answer(std::move(text));
            }));
        };
        session.setup.tools = std::make_shared<const std::vector<tools::Tool>>(std::vector{look});
    }
    void save() {
        auto store = sessions::OpenSession::create_or_open({.workspace = home.path()});
        if (store) session.store = std::move(*store);
    }
    TurnEnd run(std::shared_ptr<providers::Provider> model) {
        session.route.provider = std::move(model);
        return run_prompt(session, {.prompt = {.text = "Look at everything."}, .skills = {}}, host, cancel);
    }

    test::TempFolder home;
    test::TempEnvironment zelk_home{"ZELK_HOME", (home / "state").c_str()};
    AgentSession session;
    test::ScriptedHost host;
    Cancel cancel;
};

// What notes cost of all that is sent.
void BM_NotesOfALongTurn(benchmark::State& state) {
    for (auto _ : state) {
        Project project;
        auto model = std::make_shared<LongWork>(state.range(0));
        if (project.run(model).outcome != TurnEnd::Outcome::completed) state.SkipWithError("it ended early");
        state.counters["notes_percent"] = 100.0 * static_cast<double>(model->of_notes) /
                                          static_cast<double>(model->of_notes + model->of_work);
    }
}
BENCHMARK(BM_NotesOfALongTurn)
    ->ArgName("calls")
    ->Arg(1000)
    ->Arg(10'000)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

// Beside the model's own time, with everything saved.
void BM_Compact100Calls(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        auto project = std::make_unique<Project>();
        project->save();
        auto first = std::make_shared<LongWork>(100);
        first->info.context_window.reset();  // it isn't compacted before
        project->run(first);
        project->session.route.provider = std::make_shared<LongWork>(0);
        state.ResumeTiming();
        auto done = compact_session(project->session, project->host, project->cancel);
        if (!done || !*done) state.SkipWithError("nothing was compacted");
        state.PauseTiming();  // while the project goes
        project.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(BM_Compact100Calls)->Iterations(10)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::agent
