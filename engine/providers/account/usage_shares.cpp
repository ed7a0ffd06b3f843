/*
 * Reduces the day-by-day records of a ChatGPT plan to figures for one period. days_of turns the
 * period and the caller's time into a range of UTC days, and both usage_shares and tokens_in use
 * it to choose the days that count. The first merges equal parts and turns them into percentages,
 * the second adds up tokens. Nothing is kept between calls.
 */
#include "engine/providers/account/usage_shares.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include "base/sync/date.h"

namespace zelk::providers {
namespace {

constexpr int64_t kDay = 86'400'000;
constexpr size_t kMostShares = 32;

// Two kinds can share a label, and usage_shares then merges them. A kind without a row is returned
// as it came, as a view of the caller's text, which must outlive the result.
std::string_view surface_label(std::string_view kind) {
    struct Row {
        std::string_view kind, label;
    };
    constexpr Row kRows[] = {{"desktop_app", "desktop app"},
                             {"work_desktop", "desktop app"},
                             {"work_web", "web"},
                             {"work_mobile", "mobile"},
                             {"vscode", "vs code"},
                             {"github_code_review", "code review"},
                             {"agent_identity", "agents"},
                             {"unknown", "other"}};
    for (const Row& row : kRows)
        if (row.kind == kind) return row.label;
    return kind;
}

}  // namespace

// Both ends count. On day 20'000, which is 4 October 2024, a week is 19'994 to 20'000 and the
// month starts at 20'000 - 4 + 1 = 19'997. If the date can't be worked out, the month shrinks to
// today.
DayRange days_of(UsagePeriod period, int64_t now_ms) {
    const int64_t today = now_ms / kDay;
    if (period == UsagePeriod::today) return {today, today};
    if (period == UsagePeriod::week) return {today - 6, today};
    const auto date = utc_time(now_ms);
    return {date ? today - date->day + 1 : today, today};
}

std::vector<UsageShare> usage_shares(const ChatGptUsage& usage, ShareBy by, UsagePeriod period,
                                     int64_t now_ms) {
    std::vector<UsageShare> shares;
    if (!usage.breakdown) return shares;
    const DayRange range = days_of(period, now_ms);
    for (const ChatGptUsage::DayShares& day : *usage.breakdown) {
        if (!range.has(day.day)) continue;
        // A copy on purpose: it may be relabelled and is then moved into the result, while `usage`
        // stays as it was.
        for (UsageShare part : by == ShareBy::model ? day.models : day.surfaces) {
            if (by == ShareBy::surface) part = {std::string(surface_label(part.name)), {}, part.amount};
            auto same = std::ranges::find_if(shares, [&](const UsageShare& share) {
                return share.name == part.name && share.detail == part.detail;
            });
            // Once 32 different entries are held, a new one is dropped, but those held go on
            // growing. The percentages below are of what was held.
            if (same != shares.end())
                same->amount += part.amount;
            else if (shares.size() < kMostShares)
                shares.push_back(std::move(part));
        }
    }
    double all = 0;
    for (const UsageShare& share : shares) all += share.amount;
    // Written with negations so that NaN is dropped too. If the total isn't above zero everything
    // goes, so the division below never meets a zero. Amounts of 3 and 1 become 75 and 25.
    std::erase_if(shares, [&](const UsageShare& share) { return !(all > 0) || !(share.amount > 0); });
    for (UsageShare& share : shares) share.amount = share.amount / all * 100;
    // Equal amounts are ordered by name and detail, so the order doesn't hang on that of the days.
    std::ranges::sort(shares, [](const UsageShare& a, const UsageShare& b) {
        return a.amount != b.amount ? a.amount > b.amount
                                    : std::tie(a.name, a.detail) < std::tie(b.name, b.detail);
    });
    return shares;
}

std::optional<uint64_t> tokens_in(const ChatGptUsage::Activity& activity, UsagePeriod period,
                                  int64_t now_ms) {
    const DayRange range = days_of(period, now_ms);
    // A missing as_of_day passes as recent enough. One inside the range does too, and the sum then
    // covers only the days reported so far.
    if (activity.days.empty() || activity.as_of_day.value_or(range.first) < range.first) return {};
    uint64_t sum = 0;
    for (const ChatGptUsage::Day& day : activity.days) {
        if (!range.has(day.day)) continue;
        const uint64_t before = sum;
        sum += day.tokens;
        // Unsigned addition wraps, so a smaller sum means overflow; the largest value is returned
        // instead.
        if (sum < before) return std::numeric_limits<uint64_t>::max();
    }
    return sum;
}

}  // namespace zelk::providers
