#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Gathers all that the first request needs, and stores the prompt. An ending when the turn
// is over before it began.
//
// ProviderNotConfigured, MissingCredentials, InvalidImageId, DuplicateImageId, MissingImageSnapshot (of a
// turn that goes on), the errors of credentials, of skills and of the store.
Result<std::optional<Ending>> start_turn(RunningTurn& turn, const PromptBegun& begun);

// Its model is an agent program, which the window serves.
bool is_at_bridge(const AgentSession& session);

// The session's provider, credential and model, as they are now.
Result<void> choose_model(RunningTurn& turn);

// Takes the tools that there are now, for a step and its calls.
void take_tools(RunningTurn& turn);

// Puts the request together anew: for another model, or a conversation that is another one now.
Result<void> renew_request(RunningTurn& turn);

// From now on.
void take_route(AgentSession& session, const ModelRoute& route);

// The turn goes on with another model or account.
Result<void> change_route(RunningTurn& turn, const ModelRoute& route);

}  // namespace zelk::agent
