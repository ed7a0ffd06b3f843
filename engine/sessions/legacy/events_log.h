#pragma once
#include "engine/sessions/legacy/old_session.h"

namespace zelk::sessions {

// The conversation in `events.jsonl`, one item a line, and the turn in `recovery.json` that was cut off last.
// A torn last line was never written. InvalidSessionFormat names the line that is wrong.
Result<void> read_events_log(const Folder& folder, const std::function<Result<void>(OldEntry)>& receive);

}  // namespace zelk::sessions
