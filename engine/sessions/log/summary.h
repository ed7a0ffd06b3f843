#pragma once
#include <cstdint>

#include "engine/sessions/log/state.h"

namespace zelk::sessions {

// Where a stored session stands, from its first line, its last snapshot and what follows that: the lists and
// a reopening need no more of the log.
struct LogSummary {
    SessionCreated origin;
    SessionState state;
    uint64_t created{}, updated{};  // ms; updated: when somebody last was at work here
    uint64_t snapshot_end{};        // 0: there is none
    uint32_t version{};             // the highest of the lines read
};

// The log's first `end` bytes, which are whole lines. Corrupt, or a failure to read. Inputs that are still
// open are worth a look at the whole log only when somebody will deliver them: `with_inputs`.
Result<LogSummary> summarize_log(int file, uint64_t end, bool with_inputs = false);

}  // namespace zelk::sessions
