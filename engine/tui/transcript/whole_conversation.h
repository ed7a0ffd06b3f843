#pragma once
#include <cstdint>

#include "base/sync/cancel.h"
#include "engine/sessions/open_session.h"

namespace zelk::tui {

struct Face;

// ctrl+o: all that was said and done in the conversation that shows, back to its start.
void open_whole_conversation(Face& face);

// The last turns of a stored session, about a screen or two of them.
struct LastTurns {
    History turns;
    uint64_t begin{};  // in the log
};
// None where the log is so short that all of it is there as soon.
LastTurns read_last_turns(sessions::OpenSession& session, uint64_t short_log, const Cancel& cancel);

}  // namespace zelk::tui
