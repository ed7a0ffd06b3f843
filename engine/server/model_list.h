#pragma once
#include "engine/server/requests.h"

namespace zelk::server {

// Asks the session's provider for its models, beside everything else. The client hears of them as new choices
// when it wants to; nothing waits for the list.
void list_models(ServerState& server, ActiveSession& session);

constexpr int64_t kPatienceMs = 5000;  // of a client that waits for lists

// For who needs the list of the session's own provider now. A provider that doesn't answer in time leaves
// what there was.
void update_models(ServerState& server, ActiveSession& session, const Cancel& cancel,
                   int64_t patience_ms = kPatienceMs);

// A client that never hears of new choices gets all of them at once: of every provider that the person has.
void await_choices(ServerState& server, ActiveSession& session, const Cancel& cancel);

}  // namespace zelk::server
