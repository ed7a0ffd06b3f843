#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Ends the turn exactly once: open calls get their "Cancelled", the rest is stored and synced, the session's
// history grows by the turn, and the host hears of the end last.
TurnEnd finish_turn(RunningTurn& turn, Ending ending);
TurnEnd fail_turn(RunningTurn& turn, Error error);

}  // namespace zelk::agent
