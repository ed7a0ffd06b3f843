#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Gathers all that the first request needs, and stores the prompt. An ending when the turn is over before it
// began.
//
// ProviderNotConfigured, MissingCredentials, InvalidImageId, DuplicateImageId, MissingImageSnapshot (of a
// turn that goes on), the errors of credentials and of the store.
Result<std::optional<Ending>> start_turn(RunningTurn& turn, PromptBegun::How how);

}  // namespace zelk::agent
