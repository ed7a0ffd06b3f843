#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Adds to the request those of the turn's messages that came since the last one, in the form in which this
// model reads them: steering in its frame, images within the budget, no other provider's private data.
Result<void> prepare_request_items(RunningTurn& turn);

}  // namespace zelk::agent
