#pragma once
#include <cstdint>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// Whole turns of a log, whoever writes it: a conversation can be read from any place in it.
struct TurnPage {
    std::vector<StoredEntry> entries;  // the oldest first
    uint64_t begin{}, end{};           // in the log: the pages around it end and begin there
    bool damaged{};                    // something of it can't be read; the rest is here
};

// The turns before a place where a page begins, or before the log's end; about so many bytes of the log, one
// turn at least. At the log's start there are none, and begin is 0. Cancelled.
Result<TurnPage> turns_before(const StoredLog& log, const ReadBlob& read_blob, uint64_t end, uint64_t bytes,
                              const Cancel& cancel);

// The same from 0, or from where a page ends. `running`: with the turn that has no end yet.
Result<TurnPage> turns_from(const StoredLog& log, const ReadBlob& read_blob, uint64_t begin, uint64_t bytes,
                            const Cancel& cancel, bool running = false);

// The blobs that such a log names.
ReadBlob blobs_beside(const StoredLog& log);

}  // namespace zelk::sessions
