#pragma once
#include <span>

#include "base/error.h"
#include "engine/conversation/turn.h"

namespace zelk::agent {

// The stored form of a turn's messages: a step for each assistant message whose calls got results, with those
// results, and what the file tools did. Fails when a message list could not have come from a turn.
Result<TurnRecord> project_tool_steps(std::span<const ModelMessage> messages);

}  // namespace zelk::agent
