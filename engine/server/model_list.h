#pragma once
#include "engine/server/requests.h"

namespace zelk::server {

// Asks the session's provider for its models, beside everything else. The client hears of them as new choices
// when it wants to; nothing waits for the list.
void list_models(ServerState& server);

}  // namespace zelk::server
