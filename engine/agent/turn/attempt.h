#pragma once
#include <variant>

#include "engine/agent/turn/running_turn.h"
#include "engine/agent/turn/step_memory.h"

namespace zelk::agent {

// Asks the model for this step's answer, as often as the retry rules allow, and streams it to the host. What
// comes back is whole, its calls can be told apart, and it may be cut at the output limit; or the turn ends.
Result<std::variant<providers::ModelReply, Ending>> ask_model(RunningTurn& turn, StepMemory& memory);

}  // namespace zelk::agent
