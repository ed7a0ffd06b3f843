#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"

namespace zelk::sessions {
class SessionStore;
}

// How much of the models the sessions on this machine have used, by what their logs say.
namespace zelk::background {

struct TokenSums {
    uint64_t calls{}, input{}, output{};
    double cost{};  // dollars; estimated where the log doesn't tell

    void add(const TokenSums& more);
    bool operator==(const TokenSums&) const = default;
};

struct ModelUsage {
    std::string provider, model;
    TokenSums sums;
};
struct TaskUsage {
    std::string id, title;  // with what its subagents used
    TokenSums sums;
    int64_t last_at_ms{};
};

inline constexpr size_t kUsageDays = 280;
inline constexpr int64_t kUsageDayMs = 86'400'000;
inline constexpr size_t kMostTasks = 20;

struct UsageStats {
    TokenSums week, total;  // of the last seven days, and of all
    size_t session_count{};
    std::vector<ModelUsage> models;      // those with most tokens first
    std::vector<TaskUsage> tasks;        // the last used ones, the newest first
    std::vector<uint64_t> daily_tokens;  // by days in UTC, the last is today; empty: nothing is known
};

// `sums`: a file that keeps what each log came to, so that only those are read again which have changed
// since. Reads side by side, and for a second where there are gigabytes. What can't be read isn't there;
// after a stop the answer is no whole one.
UsageStats collect_usage_stats(sessions::SessionStore& store, const std::string& sums, int64_t now_ms,
                               const Cancel& cancel);

// For a call whose log names no cost, by a table of usual prices.
double estimated_cost(std::string_view provider, std::string_view model, uint64_t input, uint64_t cached,
                      uint64_t output);

std::string format_cost(double dollars);
std::string format_count(uint64_t count);  // "1.5K", "2M"

}  // namespace zelk::background
