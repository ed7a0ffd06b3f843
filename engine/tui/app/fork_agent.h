#pragma once
#include "engine/tui/app/agents.h"

namespace zelk::tui {

struct Face;

// Asks before which prompt, and whether its subagents come along. The fork takes the agent's place, with that
// prompt to be written anew; a subagent's stands beside it, as the person's own.
void fork_agent(Face& face, AgentId id);

}  // namespace zelk::tui
