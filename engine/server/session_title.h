#pragma once
#include "engine/server/requests.h"

namespace zelk::server {

// Has a model name the session after its first prompts, beside the turn. The client hears of the title when
// it is there; nothing waits for it. A title that a person gave stays.
void name_session(ServerState& server, ActiveSession& session, json::Value prompt);

}  // namespace zelk::server
