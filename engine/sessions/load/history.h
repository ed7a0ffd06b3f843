#pragma once
#include <vector>

#include "base/error.h"
#include "engine/conversation/turn.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/sessions/log/state.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// A stored conversation as a model goes on with it: everything, or the last compaction's summary and what it
// kept.
struct StoredHistory {
    struct Place {  // of a turn in the log; the history is without its first steps and steering messages
        uint64_t turn{};
        size_t steps_gone{}, steering_gone{};
    };
    History entries;           // a summary comes first
    std::vector<Place> turns;  // of those entries that are turns
    bool broken_off{};         // the last turn, with its process: it may be gone on with
    unsigned lost{};           // pictures and texts that can't be read any more
    unsigned crashes{};        // how often it was
    std::string recovery;      // as in StoredEntry
};

// Reads the log once. InvalidSessionFormat and InvalidConversationFrame: it can't be trusted.
Result<StoredHistory> load_history(SessionStore& store, std::string_view id, const SessionState& state);

// The last parts of a stored conversation, turns and compactions, without reading what is before them.
struct LastEntries {
    std::vector<StoredEntry> entries;
    uint64_t before{};                // how many come before these
    uint64_t turns{}, compactions{};  // of those
};
Result<LastEntries> load_last_entries(const StoredLog& log, const SessionState& state, size_t count);

struct ShownTitle {
    std::string title, preview;
    bool from_text{};
};
// What a list shows of a session that has no title: the start of its first prompt.
ShownTitle title_from(const UserContent& first_prompt);
ShownTitle title_from(const History& history);

}  // namespace zelk::sessions
