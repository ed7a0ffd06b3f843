#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// The project instructions of folders that the turn's file tools have reached since the last call, as notes
// for the model: those that it hasn't read yet, or not as they are now.
std::vector<SystemMessage> scoped_rules(RunningTurn& turn);

// Whether the action reaches into a folder whose instructions the model reads only with its next request:
// then it is to choose again.
bool must_read_rules_first(RunningTurn& turn, const policy::Action& action);

}  // namespace zelk::agent
