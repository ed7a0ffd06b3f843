#pragma once
#include <variant>

#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Asks the model once for this step, as often as the retry rules allow, and streams its answer to the host.
// Returns an answer that can be used, or how the turn ends.
std::variant<providers::ModelReply, TurnEnd> ask_model(RunningTurn& turn);

}  // namespace zelk::agent
