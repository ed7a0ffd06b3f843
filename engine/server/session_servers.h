#pragma once
#include "engine/server/requests.h"

namespace zelk::server {

// Lets the MCP servers of the session start that its client brought along, and returns at once. Whoever can't
// be used is told to the client, once.
void start_servers(ServerState& server);

// Ends a session, if there is one. What its servers still have to do goes on beside what follows.
void end_session(ServerState& server, std::unique_ptr<ActiveSession> session);

}  // namespace zelk::server
