#pragma once
#include <vector>

#include "engine/agent/host.h"

namespace zelk::agent {

// The request's system messages in their order, with the marks for the provider's prompt cache: the base
// prompt, the front end's own texts, project instructions, the session's context from hooks.
Result<std::vector<SystemMessage>> system_texts(const AgentSession& session, const Cancel& cancel);

// What the model should know of this moment (folder, date, git, shell…), as a message ahead of the prompt.
Result<std::vector<ModelMessage>> turn_context(const AgentSession& session, const Cancel& cancel);

}  // namespace zelk::agent
