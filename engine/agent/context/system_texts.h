#pragma once
#include <vector>

#include "engine/agent/host.h"

namespace zelk::agent {

// The request's system messages in their order, with the marks for the provider's prompt cache: the runtime
// context as the conversation began, the base prompt, the toolbox's list, the front end's own texts, project
// instructions. What the user should know of the last is added to `notices`, once in a session.
std::vector<SystemMessage> system_texts(AgentSession& session, const Texts& runtime_context,
                                        const std::string& toolbox_menu, Texts& notices,
                                        const Cancel& cancel);

}  // namespace zelk::agent
