#pragma once
#include <optional>
#include <string>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/providers/account/usage.h"

namespace zelk::providers {

// What is kept of an account's usage. Finished days don't change: they are asked for once a day.
struct KeptUsage {
    int64_t fetched_at_ms{};  // the last answer of all
    struct Days {
        int64_t until{};  // the day after the last one: today's of that time
        std::vector<ModelUsage> week, month;
        bool operator==(const Days&) const = default;
    };
    std::optional<Days> finished;
    int64_t today{};                 // a day since 1970
    std::vector<ModelUsage> so_far;  // of today
    std::optional<Budget> budget;
    std::optional<ChatGptUsage> chatgpt;
    std::optional<GrokUsage> grok;
    bool operator==(const KeptUsage&) const = default;
};

// By account_key(). A file that can't be read, or of an account that isn't in it, is nothing.
std::optional<KeptUsage> read_kept_usage(const std::string& account);
Result<void> keep_usage(const std::string& account, const KeptUsage& usage, const Cancel& cancel);

}  // namespace zelk::providers
