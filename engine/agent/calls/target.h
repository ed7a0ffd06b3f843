#pragma once
#include <string>

#include "engine/agent/session.h"

namespace zelk::agent {

// What a call goes on with, where its arguments don't say it to people: the command behind a shell's
// session, or the subagents that are waited for. Empty: the call says it itself.
std::string call_target(const AgentSession& session, const ToolCall& call);

}  // namespace zelk::agent
