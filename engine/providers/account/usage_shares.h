#pragma once
#include "engine/providers/account/usage.h"

// How a plan's usage splits over models and surfaces, and what it comes to, in a period up to `now_ms`.
namespace zelk::providers {

struct DayRange {  // days since 1970, in UTC
    int64_t first{}, last{};
    bool has(int64_t day) const { return day >= first && day <= last; }
};
DayRange days_of(UsagePeriod period, int64_t now_ms);

// In percent, the largest first; at most 32.
enum class ShareBy { model, surface };
std::vector<UsageShare> usage_shares(const ChatGptUsage& usage, ShareBy by, UsagePeriod period,
                                     int64_t now_ms);

// Nothing where the service hasn't counted that far yet.
std::optional<uint64_t> tokens_in(const ChatGptUsage::Activity& activity, UsagePeriod period, int64_t now_ms);

}  // namespace zelk::providers
