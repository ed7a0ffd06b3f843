#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Ends the turn: the rest is stored and synced, the session's history grows by the turn, and the host hears
// of the end last. Called once for each turn.
TurnEnd finish_turn(RunningTurn& turn, Ending ending);

}  // namespace zelk::agent
