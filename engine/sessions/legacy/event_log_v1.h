#pragma once
#include "base/json/json.h"
#include "engine/sessions/legacy/old_session.h"

namespace zelk::sessions {

// A session of the layout "event_log_v1": facts in session.json, whose owner `authority.json` names, and a
// log of events that counts up to where its commit marker says, and no further.
Result<OldSession> read_event_log_facts(const Folder& folder, json::Value manifest);

// The same facts as the log's first event has them, where the folder has no session.json.
Result<json::Document> read_logged_facts(const Folder& folder);

// Where the log replaced its whole state, the conversation begins with that.
Result<void> read_committed_log(const Folder& folder, const OldSession& session,
                                const std::function<Result<void>(OldEntry)>& receive);

}  // namespace zelk::sessions
