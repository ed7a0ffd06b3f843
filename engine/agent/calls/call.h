#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/sync/deadline.h"
#include "engine/agent/turn/running_turn.h"
#include "engine/tools/command_calls.h"

namespace zelk::agent {

// One tool call between the answer that holds it and its result. It moves one way: pending, admitted, ended.
struct PendingCall {
    ToolCall call;
    std::optional<ToolCall> through;  // the call of the toolbox that stands for this one in the conversation
    tools::ToolRef tool;              // null: the step had none of that name
    tools::ToolContext context;
    policy::Hearing::Hook hooks_say{};                       // who is heard before it is judged
    std::string why_asked;                                   // in a hook's words
    std::shared_ptr<const policy::Permissions> permissions;  // that it was prepared by
    Cancel news = Cancel::never();        // for the context: somebody has more for this turn
    std::unique_ptr<tools::ToolRun> run;  // what was allowed
    policy::CommandAction::Placement placement{};
    int64_t started_at_ms = monotonic_ms();

    bool ran{};  // the tool had it

    // How it ended.
    std::optional<tools::ToolOutput> output;
    ToolActivity::Stage stage{};
    std::string card;      // "Denied", "Cancelled": beside the call, for people
    std::string feedback;  // from the person who was asked, for the model

    bool ended() const { return output.has_value(); }
    void end(ToolActivity::Stage how, tools::ToolOutput with, std::string on_card = {});
    void cancel();
};

// Prepares the calls and gets leave for them: each is admitted afterwards, or has ended. The safety review
// looks at all of them at the same time; people are asked one after another. Fails only with what ends the
// turn.
Result<void> admit(RunningTurn& turn, std::span<PendingCall> calls);

// The same for what a command of this agent wants done, which no answer of the model holds; any thread.
Result<policy::Verdict> judge_for_command(const RunningTurn& turn, const policy::Action& action,
                                          const Cancel& cancel);

// Shows and records what becomes of it once it may run; any thread.
void show_command_call(const RunningTurn& turn, const tools::CommandCalls::Called& call,
                       tools::CommandCalls::Step step);

// Asks the person at that host, in plain questions where it has no better way. McpInputRequired: nobody is
// there.
Result<extensions::ServerAnswer> ask_for_server(TurnHost& host, const extensions::ServerQuestion& question,
                                                const Cancel& withdrawn);

// Runs an admitted call; any thread. It has ended afterwards, whatever the tool does.
void run(PendingCall& pending);

}  // namespace zelk::agent
