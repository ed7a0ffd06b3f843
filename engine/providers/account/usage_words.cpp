/*
 * Turns the numbers and enumerations of a usage report into short English text. The functions keep
 * no state and build on one another: dollars_text goes through cents_text and that through
 * grouped, both short counts share short_number, and failure_text takes its names from
 * source_name. Negative money and times are shown as zero or "now".
 */
#include "engine/providers/account/usage_words.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/text/enum_words.h"

namespace zelk::providers {
namespace {

// 45'678 stays in thousands and gives "45.7K" with `always_a_digit`, "46K" without. 1'234 gives
// "1.2K" either way, as a value below 10 keeps its digit.
std::string short_number(uint64_t count, bool always_a_digit) {
    if (count < 1000) return std::to_string(count);
    constexpr std::string_view kUnits = "KMBT";
    double value = static_cast<double>(count);
    size_t unit = 0;
    // The unit stops at T, so larger counts only get more digits before it: 10^15 is "1000.0T".
    for (uint64_t next = 1'000'000; unit + 1 < kUnits.size() && count >= next; next *= 1000) ++unit;
    value /= std::pow(1000.0, static_cast<double>(unit + 1));
    return fmt::format("{:.{}f}{}", value, always_a_digit || value < 10 ? 1 : 0, kUnits[unit]);
}

}  // namespace

std::string grouped(uint64_t number) {
    std::string text = std::to_string(number);
    // Works from the end, so an insertion doesn't move the digits still to be split. For 1234567
    // the commas go in at 4 and then at 1; `at > 3` keeps one from landing in front of "123456".
    for (size_t at = text.size(); at > 3;) text.insert(at -= 3, ",");
    return text;
}

std::string cents_text(int64_t cents) {
    // Clamped before the cast, since a negative amount would turn into a huge unsigned one.
    const auto amount = static_cast<uint64_t>(std::max<int64_t>(cents, 0));
    return fmt::format("${}.{:02}", grouped(amount / 100), amount % 100);
}

std::string dollars_text(double dollars) {
    // Small sums keep four decimals: 0.0123 would be only "$0.01" in cents.
    if (!(dollars >= 1)) return fmt::format("${:.4f}", std::max(dollars, 0.0));
    // Times 100 this is 9e18, still below the int64_t limit of about 9.22e18, so the cast is
    // defined.
    constexpr double kMost = 9e16;
    return cents_text(static_cast<int64_t>(std::round(std::min(dollars, kMost) * 100)));
}

std::string short_count(uint64_t count) { return short_number(count, true); }
std::string short_tokens(uint64_t count) { return short_number(count, false); }

std::string reset_text(int64_t ms) {
    // Rounds up, so "now" appears only when no time is left: 1 ms and 60'000 ms are both one
    // minute, 60'001 ms are two. Subtracting first avoids the overflow that adding 59'999 could
    // cause.
    const int64_t minutes = ms <= 0 ? 0 : (ms - 1) / 60'000 + 1;
    if (minutes == 0) return "now";
    if (minutes < 60) return fmt::format("in {}m", minutes);
    if (minutes < 1440) return fmt::format("in {}h {}m", minutes / 60, minutes % 60);
    // From a day on the minutes are dropped: 1'500 minutes are "in 1d 1h".
    return fmt::format("in {}d {}h", minutes / 1440, minutes % 1440 / 60);
}

// Leftover seconds are cut, not rounded: 11'159 is "3h 5m".
std::string hours_and_minutes(uint64_t seconds) {
    return fmt::format("{}h {}m", seconds / 3600, seconds % 3600 / 60);
}

std::string share_text(double percent) {
    // One decimal would show such a share as "0.0%", as if there were none. A true zero does read
    // "0.0%".
    return percent > 0 && percent < 0.05 ? "<0.1%" : fmt::format("{:.1f}%", percent);
}

std::string_view source_name(UsageSnapshot::Source source) {
    constexpr auto kNames = enum_words<UsageSnapshot::Source>({{UsageSnapshot::Source::sorvane, "Sorvane"},
                                                               {UsageSnapshot::Source::chatgpt, "ChatGPT"},
                                                               {UsageSnapshot::Source::grok, "Grok"}});
    return kNames[source];
}

std::string_view period_word(UsagePeriod period) {
    constexpr auto kWords = enum_words<UsagePeriod>(
        {{UsagePeriod::today, "today"}, {UsagePeriod::week, "7d"}, {UsagePeriod::month, "month"}});
    return kWords[period];
}

std::string failure_text(UsageSnapshot::Failure failure, UsageSnapshot::Source source) {
    const std::string name(source_name(source));
    // Without a default, compilers can warn when a new failure has no text. The empty string after
    // the switch is only for a value outside the enumeration.
    switch (failure) {
        case UsageSnapshot::Failure::network: return "couldn't reach " + name;
        case UsageSnapshot::Failure::refused: return name + " refused this sign-in";
        case UsageSnapshot::Failure::not_available:
            return source == UsageSnapshot::Source::sorvane ? "usage reports aren't available for this team"
                                                            : "usage isn't available for this plan";
        case UsageSnapshot::Failure::rate_limited: return "rate limited, try again shortly";
        case UsageSnapshot::Failure::server: return name + " error";
        case UsageSnapshot::Failure::bad_response: return "unexpected " + name + " response";
        case UsageSnapshot::Failure::cache: return "couldn't save the usage cache";
    }
    return {};
}

}  // namespace zelk::providers
