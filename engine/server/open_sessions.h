#pragma once
#include "engine/server/requests.h"

namespace zelk::server {

ActiveSession* find_session(const ServerState& server, std::string_view id);  // null: it isn't open
bool any_busy(const ServerState& server);

// Ends a session. What its servers still have to do goes on beside what follows.
void end_session(ServerState& server, std::string_view id);

// The same for one that may come back.
void replace_session(ServerState& server, std::string_view id);

// Does so with each that isn't the newest and has no turn, after the requests that wait. Any thread.
void close_replaced(ServerState& server);

}  // namespace zelk::server
