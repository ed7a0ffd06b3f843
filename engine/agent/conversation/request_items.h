#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Puts into the turn's request what stands before its own messages: the system messages, with the marks for
// the provider's prompt cache, and the session's earlier turns. What the model was told of its surroundings
// is noted in the turn's record. `goes_on`: the turn continues the last one of the history, which broke off.
void begin_request(RunningTurn& turn, bool goes_on);

// Adds to the request those of the turn's messages that came since the last one, in the form in which this
// model reads them: steering in its frame, images within the budget, no other provider's private data.
Result<void> prepare_request_items(RunningTurn& turn);

}  // namespace zelk::agent
