#pragma once
#include <memory>

#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/durable_session.h"
#include "engine/sessions/store/session_files.h"

namespace zelk::sessions {

struct ReopenedFiles {
    std::unique_ptr<SessionFiles> files;
    LogSummary summary;
    bool lost_lines{};
    uint64_t found_bytes{};  // of the log
};

// Takes a stored session's lock and finds out where it stands. What a crash or a power failure damaged at the
// log's end is left out from now on; a log that is damaged otherwise stays as it is: Corrupt, or
// UnsupportedVersion.
Result<ReopenedFiles> reopen_files(SessionStore& store, const ReopenRequest& request);

// What a reopened session owes to its log: the end of what the last process left open, and its new workspace.
// `torn`: more had been written of it.
std::vector<Record> owed_turn_end(const SessionState& state, bool torn);
std::vector<Record> owed_child_ends(SessionStore& store, const SessionState& state);
std::vector<Record> owed_workspace(const LogSummary& summary, std::string_view workspace);

}  // namespace zelk::sessions
