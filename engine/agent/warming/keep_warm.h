#pragma once
#include <string>

#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// A model has answered the request with that body, sent at that time of the warmer's clock: where it can be
// had, the provider shall go on remembering it.
void keep_warm(const RunningTurn& turn, std::string body, int64_t asked_at_ms, bool calls_follow);

}  // namespace zelk::agent
