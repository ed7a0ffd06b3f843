#pragma once
#include "engine/agent/session.h"

namespace zelk::agent {

// Tells the tools of the files that an earlier process read or wrote for this conversation: what a person has
// saved since then must not be undone. Once in a session.
void recall_files(AgentSession& session);

}  // namespace zelk::agent
