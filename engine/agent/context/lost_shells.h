#pragma once
#include <string>

#include "engine/agent/session.h"

namespace zelk::agent {

// What the model is told when it knows of commands that ran on in an earlier process, and ended with that;
// empty when it doesn't, or was told. Once in a process.
std::string lost_shells(AgentSession& session);

}  // namespace zelk::agent
