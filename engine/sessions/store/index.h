#pragma once
#include <sys/stat.h>

#include "engine/sessions/log/state.h"
#include "engine/sessions/store/index_line.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// The session index: what the lists show, so that they need not read every log. It is a cache. Lines that
// can't be read are dropped, entries whose log has changed are made anew, and a store whose index can't be
// written does without.

// What the index says now; lines that can't be read are gone from the file afterwards.
Result<IndexTable> load_index(SessionStore& store);

// Brings the entries of all sessions but children up to date with their logs, in the table and in the file,
// and adds those that the index never heard of.
// Answers the ids of those whose log has changed and can't be read.
std::vector<std::string> refresh_index(SessionStore& store, IndexTable& table);

Result<void> append_to_index(SessionStore& store, const IndexRecord& record);  // Busy, when locked for long
Result<void> note_opened(SessionStore& store, std::string_view id, SessionHost host);
Result<void> note_deleted(SessionStore& store, std::string_view id);

// What a session's origin and state say of it; times and the log's size are the caller's.
IndexEntry index_entry(const SessionCreated& origin, const SessionState& state);
// The entry as the session's log gives it; who opened it when is in no log and comes from `old`.
Result<IndexEntry> entry_from_log(SessionStore& store, const IndexEntry& old);
std::string current_workspace(const SessionCreated& origin, const SessionState& state);
uint64_t modified_ms(const struct stat& status);

bool listed_before(const IndexEntry& a, const IndexEntry& b);  // the last active first

}  // namespace zelk::sessions
