#pragma once
#include <string>
#include <string_view>

#include "engine/agent/host.h"

namespace zelk::agent {

// What the user should know when another model answered than the one that was asked. Empty when that was said
// in this session before, also in an earlier process.
std::string served_model_notice(AgentSession& session, std::string_view requested, std::string_view served);

}  // namespace zelk::agent
