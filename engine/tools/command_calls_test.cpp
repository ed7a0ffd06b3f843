/*
 * Checks how calls made by a running command reach whatever turn is active. judge() blocks on its
 * own thread until a turn gives an answer, and tell() passes the steps of a call to the turn's
 * listener. begin_turn() hands in the callbacks and end_turn() withdraws them, so what matters in
 * both tests is the order of these calls.
 */
#include "engine/tools/command_calls.h"

#include <gtest/gtest.h>

#include "base/sync/thread.h"
#include "engine/policy/target.h"

namespace zelk::tools {
namespace {

using policy::Verdict;

TEST(CommandCalls, WaitForATurnThatCanAsk) {
    auto settings = std::make_shared<config::ActiveSettings>(config::LoadedSettings(), "/w");
    auto access = std::make_shared<policy::Access>(settings, PermissionMode::ask);
    CommandCalls calls(access);
    const policy::Action open = policy::describe_plain({.id = "1", .name = "mcp_files_write"}, false);

    // The start value is a failure with a name of its own, so a judge() that wrote no answer would
    // show. The thread writes verdict, and the test reads it after join().
    Result<Verdict> verdict = fail("Nothing");
    Thread command = *Thread::start("command", [&] { verdict = calls.judge(open, Cancel::never()); });
    const Cancel asked;
    calls.begin_turn([&](auto&, const Cancel& withdrawn) -> Result<Verdict> {
        asked.request();
        // Keeps the question open until end_turn() withdraws it. The failure returned then does
        // not end judge(), which puts the question to the next turn.
        withdrawn.wait();
        return fail("Cancelled");
    });
    ASSERT_GE(asked.fd(), 0);
    // Makes sure that end_turn() meets an open question; the deadline keeps a broken judge() from
    // hanging the test here.
    asked.wait(Deadline::in_ms(60'000));
    calls.end_turn();  // nobody answered
    calls.begin_turn([](auto&, auto&) { return Verdict{.decision = Verdict::Decision::run}; });
    command.join();
    ASSERT_TRUE(verdict) << verdict.error().name;
    EXPECT_EQ(verdict->decision, Verdict::Decision::run);
    calls.end_turn();

    access->set_mode(PermissionMode::full_access);
    EXPECT_TRUE(calls.judge(open, Cancel::never())) << "nobody has to be asked";
    access->set_mode(PermissionMode::ask);
    const Cancel gone;
    gone.request();
    EXPECT_EQ(calls.judge(open, gone).error(), "Cancelled");
    // No turn is running and the limit is 1, so the wait for one runs out.
    EXPECT_EQ(CommandCalls(access, 1).judge(open, Cancel::never()).error(), "Timeout");
}

TEST(CommandCalls, AreToldToTheTurnThatRuns) {
    auto settings = std::make_shared<config::ActiveSettings>(config::LoadedSettings(), "/w");
    CommandCalls calls(std::make_shared<policy::Access>(settings, PermissionMode::ask));
    using Step = CommandCalls::Step;
    std::string told;
    auto show = [&](const CommandCalls::Called& call, Step step) {
        told += call.action.call_id + std::to_string(static_cast<int>(step)) + " ";
    };
    auto call = [](const char* id) {
        return CommandCalls::Called{policy::describe_plain({.id = id, .name = "mcp_a_b"}, false), "shell"};
    };
    // No turn is there to hear this, so the later done of "early" stays untold too: its begin was
    // not shown.
    calls.tell(call("early"), Step::begins);
    calls.begin_turn({}, show);
    calls.tell(call("early"), Step::done);
    calls.tell(call("a"), Step::begins);
    calls.tell(call("b"), Step::begins);
    calls.tell(call("a"), Step::failed);
    // "b" is still open, so ending the turn closes it with step 4, and its own done comes too late
    // to be told.
    calls.end_turn();
    calls.tell(call("b"), Step::done);
    EXPECT_EQ(told, "a0 b0 a2 b4 ") << "each begins and ends once, within one turn";
}

}  // namespace
}  // namespace zelk::tools
