#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

struct CatalogEntry {  // a saved session as lists show it
    std::string id, workspace_root, origin_workspace_root, title, preview;
    int64_t created_at_ms{}, updated_at_ms{};
    uint64_t history_len{};
    std::string conversation_language = "und";
    std::string problem;  // why it can't be opened, for people; empty: it can
    bool older{};         // of an earlier version: opening it makes it one of today
};

// Where the next page begins: behind this entry.
struct SessionListCursor {
    int64_t updated_at_ms{};
    std::string id;
};
std::string encode_list_cursor(const SessionListCursor& cursor);      // "v1:1700000000000:abc"
Result<SessionListCursor> decode_list_cursor(std::string_view text);  // InvalidListCursor

struct SessionListPage {
    std::vector<CatalogEntry> entries;  // the last active first
    uint64_t skipped_invalid{};         // saved sessions that can't be read
    bool has_more{};
};
// Children are never listed. InvalidSessionListLimit: a page holds 1 to 100.
Result<SessionListPage> list_sessions_page(SessionStore& store, const std::optional<std::string>& workspace,
                                           const std::optional<SessionListCursor>& cursor, size_t limit);

// All at once, those that can't be opened among them: for who searches them.
Result<std::vector<CatalogEntry>> list_all_sessions(SessionStore& store,
                                                    const std::optional<std::string>& workspace);

// The id; NoSavedSessions or NoReadableSessions where there is none, and LastSessionDamaged, with a sentence,
// where the last one can't be read.
Result<std::string> latest_session(SessionStore& store, std::string_view workspace);
// The one that this workspace had last in that front end; NoRememberedSession, LastSessionDamaged.
Result<std::string> session_to_continue(SessionStore& store, std::string_view workspace, SessionHost host);

// Whether a running process holds the session open, and which one.
struct LiveProbe {
    bool live{};
    std::optional<int64_t> pid;
};
// Fails with InvalidArgument, NotFound or Io.
Result<LiveProbe> probe_live_session(SessionStore& store, std::string_view id);

// Where that session works, when it is another folder than `here` and still stands: people are asked before
// it goes on here.
std::optional<std::string> works_elsewhere(SessionStore& store, std::string_view id, const std::string& here);

}  // namespace zelk::sessions
