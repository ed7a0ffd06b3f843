#pragma once
#include <cstdint>
#include <string>

#include "base/error.h"

namespace zelk::sessions {

// How a log ends. When the power fails, any page that was written since the last sync may be missing, also
// before others that are there. What was synced is there: so much of a log is behind the last end of a turn.
struct LogEnd {
    uint64_t whole{};  // up to here no line is missing
    std::string rest;  // the good lines behind missing ones, numbered anew to follow
    bool lost{};       // more is missing than a torn last line
};
// Reads the file's first `size` bytes and changes nothing. Corrupt: what was synced is damaged as well, and
// the log can't be gone on with; UnsupportedVersion: there are lines that we wouldn't dare to number anew.
Result<LogEnd> read_log_end(int file, uint64_t size);

}  // namespace zelk::sessions
