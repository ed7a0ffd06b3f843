#pragma once
#include <map>
#include <optional>
#include <span>
#include <string>

#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// What the model is told the first time: it gets one more step.
inline constexpr std::string_view kLoopWarning =
    "Your last steps all failed in the same way. The turn ends if the next one does so again: find out why, "
    "or do something else. To wait for something, let one command do all the waiting, such as `timeout 600 "
    "sh -c 'until test -e ready; do sleep 5; done'`.";

// Watches the tool steps of a turn for a loop that leads nowhere: calls that can't be read, or shell calls
// that are refused or fail again and again in the same way.
class LoopGuards {
public:
    // After each step that ran tools: how the turn should end when the same happened too often. A turn that
    // goes on all the same is asked again soon.
    std::optional<Ending> after_step(std::span<const ToolCall> calls, std::span<const ModelMessage> results,
                                     bool all_malformed, bool changed_things);
    // The results of these calls were too long for the model's window: it has only notes of them.
    std::optional<Ending> after_unseen(std::span<const ToolCall> calls);

private:
    unsigned malformed_steps_ = 0;
    std::map<std::string, unsigned> refused_;  // the answers of the last step
    std::map<std::string, unsigned> failed_;   // a command's arguments, and in how many steps in a row
    std::string unseen_;
    unsigned unseen_steps_ = 0;  // in a row
};

}  // namespace zelk::agent
