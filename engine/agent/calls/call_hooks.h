#pragma once
#include <string>

#include "engine/agent/calls/call.h"

namespace zelk::agent {

// What the user's hooks say about a call, and what follows from it.

// Before it is judged: it may end here, or get other arguments; `hooks_say` is for its judge.
struct CallOrders {
    bool new_arguments{};
    std::optional<std::string> ends_turn;  // why the turn ends after this answer's calls
};
CallOrders ask_before_call(RunningTurn& turn, PendingCall& pending);

// What they say of a call that ran, as the moment `call_ended` brought it: they may replace its output, of
// which the model gets at most `limit` bytes, add to it, or end the turn.
void follow_after_call(RunningTurn& turn, const ToolCall& call, ToolResult& result,
                       extensions::HookRunResult said, uint64_t limit,
                       std::optional<std::string>& ended_by_hook);
// The same for all calls of an answer.
void follow_after_batch(RunningTurn& turn, extensions::HookRunResult said,
                        std::optional<std::string>& ended_by_hook);

// What they answer in the person's place; nothing: the person is asked.
std::optional<policy::Verdict> leave_by_hooks(const RunningTurn& turn, const policy::Action& action,
                                              const extensions::HookRunResult& said);

// After the safety review held a call: whether the model may try the same once more, which it is told then.
bool hooks_allow_retry(RunningTurn& turn, const ToolCall& call, const policy::Verdict& refusal);

}  // namespace zelk::agent
