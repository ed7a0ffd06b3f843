#pragma once
#include <functional>
#include <optional>

#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

struct BatchEnd {
    bool cancelled{};           // every call has its result all the same
    bool all_malformed{};       // no call had readable arguments
    bool changed_things{};      // a call worked and had effects: what failed before may work now
    std::optional<Ending> end;  // a tool ended the turn: the calls after it don't run
    std::optional<std::string> ended_by_hook;  // why; all calls ran
};

// Runs the calls of an answer that stands in turn.messages already: one after another, or groups of a kind
// beside each other; asks for permission; records each result. Afterwards every call has exactly one result
// in turn.messages, in the order of the calls.
//
// Hooks are heard first, and may change a call. `record` is called when the answer in turn.messages holds the
// calls as they will be judged and run; its error ends all before one did.
Result<BatchEnd> run_tool_calls(RunningTurn& turn, const std::vector<ToolCall>& calls,
                                const std::function<Result<void>()>& record);

}  // namespace zelk::agent
