#pragma once
#include <vector>

#include "engine/agent/host.h"

namespace zelk::agent {

// The session's earlier turns as messages for the model: what it said and did, with a note where a turn was
// cut off.
std::vector<ModelMessage> replay_history(const History& history, const ModelChoice& model);

}  // namespace zelk::agent
