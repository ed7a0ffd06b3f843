/*
 * Measures what subagents cost: the time to send one off, the pace of the lead beside others that
 * stream, and the memory that idle ones hold. One scripted model plays both sides and tells them
 * apart by the request's parent session, so no model service is in the numbers. Each benchmark
 * drives the lead through a set number of tool calls with a worker, then takes the session back
 * for the next run. Times come from the moments that the host hears and from a time stamp that a
 * subagent's request leaves in the model.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <unistd.h>

#include <atomic>
#include <chrono>

#include "base/sync/cancel.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/worker.h"
#include "tests/process_memory.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using Clock = std::chrono::steady_clock;

// Leads: each of its steps sends one new subagent off, or only notes something. Subagents answer, or stream
// on until they are cancelled.
class Model : public test::ScriptedProvider {
public:
    Model() : ScriptedProvider({}) {}
    providers::ModelResult send_chat(const providers::ModelRequest& request,
                                     const providers::ResolvedCredential&,
                                     const std::function<void(const providers::StreamEvent&)>& sink,
                                     const Cancel& cancel) override {
        providers::ModelReply reply;
        reply.stop_reason = providers::ModelReply::Stop::stop;
        reply.message.text = "Done.";
        if (!request.parent_session_id.empty()) {
            first_request = Clock::now();
            if (streams) {
                ++streaming;
                // Nothing but cancellation ends this stream, so a run that starts such subagents
                // must not wait for their reports.
                while (!cancel.requested()) {
                    sink({.kind = providers::StreamEvent::Kind::text_delta, .text = "more words, "});
                    cancel.wait(Deadline::in_ms(10));
                }
                return std::unexpected(providers::ModelFailure{.error = {"Cancelled", {}}});
            }
            return reply;
        }
        if (steps == 0) return reply;
        --steps;
        // The name serves as the call's id too, and number is never set back, so ids and new names
        // stay unique across the runs of one Lead.
        const std::string name = "a" + std::to_string(number++);
        reply.stop_reason = providers::ModelReply::Stop::tool_calls;
        reply.message.tool_calls.push_back(
            {.id = name,
             .name = "subagent",
             .arguments_json = delegates ? R"({"action":"message","agent":")" + name + R"(","message":"go"})"
                                         : R"({"action":"status","agent":"a0"})"});
        return reply;
    }
    // Subagents' requests write these two while the benchmark's own thread reads them, hence the
    // atomics. The plain counters below are touched in send_chat on the lead's path alone.
    std::atomic<Clock::time_point> first_request;
    std::atomic<int> streaming = 0;
    int steps = 0, number = 0;
    bool delegates = true, streams = false;
};

struct Host : TurnHost {
    void hear(const Moment& moment) override {
        if (moment.kind == Moment::Kind::call_started) started = Clock::now();
        // It adds up over calls, so whoever wants the time of one run must zero it first.
        if (moment.kind == Moment::Kind::call_ended) took += Clock::now() - started;
    }
    Clock::time_point started;
    Clock::duration took{};
};

struct Lead {
    explicit Lead(bool saved = false) {
        test::use_local_model(session);
        session.route.provider = model;
        session.setup.workspace_root = home.path();
        session.setup.session_id = "lead";
        if (saved) {
            session.store = *sessions::OpenSession::create_or_open({.workspace = home.path()});
            session.setup.session_id = session.store->id();
            session.inbox = std::make_shared<sessions::Inbox>(session.store);
        }
        session.setup.tools = tools::built_in_tools(tools::make_workshop(session.settings));
        session.team = std::make_shared<Team>(session);
    }
    // The fields go away after this body, so the team ends while the model, the host and the
    // folder still exist.
    ~Lead() { session.team->end(); }
    void run(int steps, bool with_team = true) {
        model->steps = steps;
        Worker worker(session, host);
        worker.rest(!with_team);
        (void)worker.begin({.prompt = {.text = "go"}});
        while (!worker.at_rest()) (void)worker.wait(Deadline::in_ms(1), Cancel::never());
        if (with_team) (void)worker.wait({}, Cancel::never());
        session = *worker.session();
        // An empty history lets each run start with a conversation of the same length; otherwise
        // later runs would carry the earlier ones along.
        session.dialogue.history.clear();
    }
    test::TempFolder home;
    test::TempEnvironment zelk_home{"ZELK_HOME", (home / "state").c_str()};
    std::shared_ptr<Model> model = std::make_shared<Model>();
    AgentSession session;
    Host host;
};

// What `message` takes besides the disk, and until the subagent's first request leaves.
void MessageToANewSubagent(benchmark::State& state) {
    Lead lead;
    double request_us = 0;
    for (auto _ : state) {
        lead.host.took = {};
        lead.run(1);
        state.SetIterationTime(std::chrono::duration<double>(lead.host.took).count());
        // With one step there is one call and one new subagent, so both time stamps belong to the
        // same message.
        request_us +=
            std::chrono::duration<double, std::micro>(lead.model->first_request.load() - lead.host.started)
                .count();
    }
    state.counters["first_request_us"] = request_us / static_cast<double>(state.iterations());
}
BENCHMARK(MessageToANewSubagent)->UseManualTime()->Iterations(100)->Unit(benchmark::kMicrosecond);

// A step of the parent beside so many subagents that stream.
void StepBesideSubagents(benchmark::State& state) {
    Lead lead;
    lead.model->streams = true;
    const int count = static_cast<int>(state.range(0));
    // Zero subagents is the baseline to compare with. The team isn't waited for here, because its
    // members stream on.
    if (count) lead.run(count, false);
    while (lead.model->streaming < count) ::usleep(1000);
    lead.model->delegates = false;
    constexpr int kSteps = 50;
    // Each run makes 50 status calls and one last request that ends the turn, and the items count
    // the 50.
    for (auto _ : state) lead.run(kSteps, false);
    state.SetItemsProcessed(state.iterations() * kSteps);
}
BENCHMARK(StepBesideSubagents)->Arg(0)->Arg(50)->Unit(benchmark::kMillisecond)->UseRealTime();

// KiB that each one takes while it sleeps.
void SleepingSubagents(benchmark::State& state) {
    constexpr int kCount = 200;
    for (auto _ : state) {
        Lead lead(true);
        // Ten subagents go first, so that what is set up once is in the baseline. The 200 that
        // follow are a10 to a209, all new.
        lead.run(10);
        ::malloc_trim(0);
        const double before = test::memory_mib("VmRSS");
        lead.run(kCount);
        ::malloc_trim(0);
        // Growth in MiB becomes KiB for each: 20 MiB more for 200 subagents would give 102.4.
        state.counters["KiB_each"] = (test::memory_mib("VmRSS") - before) * 1024 / kCount;
    }
}
BENCHMARK(SleepingSubagents)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::agent
