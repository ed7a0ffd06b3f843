#pragma once
#include <sys/stat.h>

#include <optional>
#include <span>

#include "base/sync/cancel.h"
#include "engine/sessions/log/state.h"
#include "engine/sessions/store/index_line.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// The session index: what the lists show, so that they need not read every log. It is a cache. Lines that
// can't be read are dropped, entries whose log has changed are made anew, and a store whose index can't be
// written does without.

// What the index says now; lines that can't be read are on their way out of the file.
Result<IndexTable> load_index(SessionStore& store);

// Brings the entries of all sessions but children up to date with their logs, in the table and in the file,
// adds those that the index never heard of, and counts those as deleted whose folder is gone.
// Answers those whose log has changed and can't be read.
struct UnreadableSession {
    std::string id;
    Error error;
};
std::vector<UnreadableSession> refresh_index(SessionStore& store, IndexTable& table);

// What it last heard of that session, without a look at the log.
std::optional<IndexEntry> last_told(SessionStore& store, std::string_view id);

// Tells the index, which takes it by and by (index_queue.h).
void tell_index(SessionStore& store, IndexRecord record);
void note_opened(SessionStore& store, std::string_view id, SessionHost host);
void note_deleted(SessionStore& store, std::string_view id);
// The queue's way to the file. Busy: somebody kept its lock until the deadline.
Result<void> write_to_index(SessionStore& store, std::span<const IndexRecord> records, bool repair,
                            Deadline deadline, const Cancel& cancel);

// What a session's origin and state say of it; times and the log's size are the caller's.
IndexEntry index_entry(const SessionCreated& origin, const SessionState& state);
// The entry as the session's log gives it; who opened it when is in no log and comes from `old`.
Result<IndexEntry> entry_from_log(SessionStore& store, const IndexEntry& old);
std::string current_workspace(const SessionCreated& origin, const SessionState& state);
uint64_t modified_ms(const struct stat& status);

}  // namespace zelk::sessions
