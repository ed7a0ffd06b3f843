#pragma once
#include "engine/server/requests.h"

namespace zelk::server {

// Lets the MCP servers of the session start that its client brought along, and returns at once. Whoever can't
// be used is told to the client, once.
void start_servers(ServerState& server, ActiveSession& session);

}  // namespace zelk::server
