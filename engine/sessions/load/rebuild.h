#pragma once
#include <cstdint>
#include <functional>

#include "base/error.h"
#include "engine/conversation/turn.h"
#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

// A part of a stored conversation: a turn, or the place where a compaction was made.
struct StoredEntry {
    HistoryEntry entry;
    uint64_t turn{};       // its number in the log; of a turn that was gone on with, the first
    bool broken_off{};     // with its process: it may be gone on with
    unsigned lost{};       // pictures and texts of it whose blobs can't be read any more
    unsigned crashes{};    // how often it was
    std::string recovery;  // the checkpoint of a request that it was retrying then: 64 hexadecimal digits
};

// Reads the log once, from where the reader stands to its end, and hands out every turn that ended, in order.
// Superseded turns are left out, continued ones come as one, and a turn without an end isn't there yet,
// unless `running`: then as if it ended now. What the receiver fails with ends the reading.
Result<void> rebuild_conversation(LogReader& log, const ReadBlob& read_blob,
                                  const std::function<Result<void>(StoredEntry)>& receive,
                                  bool running = false);

}  // namespace zelk::sessions
