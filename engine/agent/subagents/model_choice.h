#pragma once
#include <string>
#include <variant>

#include "engine/agent/turn/running_turn.h"
#include "engine/tools/subagent/request.h"

namespace zelk::agent {

// The model that a new subagent was asked to have, as its provider calls it; or why there is none.
std::variant<std::string, tools::SubagentRefusal> find_model(const RunningTurn& turn,
                                                             const std::string& wanted);

}  // namespace zelk::agent
