#pragma once
#include <string>
#include <vector>

#include "engine/server/host_tools.h"

namespace zelk::server {

// What the client can do, as it says in its first request.
struct ClientAbilities {
    bool notices{};         // takes notice updates; else such texts stand among the agent's
    bool option_updates{};  // wants to hear when the choices of a session change
    bool forms{}, links{};  // shows people what MCP servers ask
    std::vector<HostTool> tools;
    std::string instructions;  // for the model, in every session
};

// InvalidParams, and the errors of read_host_tools.
Result<ClientAbilities> read_initialize(json::Value params);

// The answer: who we are and what we can do.
std::string initialize_result();

// A member of the object's _meta.zelk.
json::Value zelk_meta(json::Value object, std::string_view name);

}  // namespace zelk::server
