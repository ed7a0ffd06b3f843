#pragma once
#include <span>
#include <vector>

#include "base/error.h"
#include "engine/conversation/turn.h"

namespace zelk::agent {

// Adds to a turn's stored form what its next messages brought: a step for each assistant message whose calls
// got results, with those results, what the file tools did, steering and notes. Fails when the messages could
// not have come from a turn: MissingPermissionFeedbackContent, PermissionFeedbackWithoutResult.
Result<void> add_to_record(TurnRecord& record, std::span<const ModelMessage> messages);

// Call ids that look like secrets are stored under other names; so must be calls that are stored beside it.
void mask_secret_ids(AssistantMessage& message);

// The way back: the messages of a turn between its prompt and its answer.
void append_messages(std::vector<ModelMessage>& messages, const TurnRecord& record);

}  // namespace zelk::agent
