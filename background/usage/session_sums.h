#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/usage/usage_stats.h"

namespace zelk::background {

// What one session's log comes to.
struct SessionSums {
    std::string id, parent;            // of a subagent: who started it
    uint64_t log_size{}, log_stamp{};  // of the log that this tells of
    int64_t last_at_ms{};
    std::vector<ModelUsage> models;
    std::vector<std::pair<uint32_t, uint64_t>> days;  // since 1970, with their tokens
    // Calls of the week before the log was read: later on that week can only have lost some of them.
    struct Recent {
        int64_t at_ms{};
        TokenSums sums;
    };
    std::vector<Recent> recent;
};

// Reads the open log; `sums` has its id, size and stamp. The buffer is only memory that serves again.
void read_session_log(int log, SessionSums& sums, int64_t week_start_ms, std::string& buffer,
                      const Cancel& cancel);

// The file with all of them. What is damaged is as good as missing.
std::string write_sums(const std::vector<const SessionSums*>& all);
std::vector<SessionSums> read_sums(std::string_view bytes);

}  // namespace zelk::background
