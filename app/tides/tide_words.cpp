/*
 * Turns a Tide's stored schedule, times, status and access level into short translated phrases for
 * the page. The time is passed in and no clock is read here, so the same input gives the same
 * words. An empty result tells the caller to leave that piece out.
 */
#include "app/tides/tide_words.h"

#include <algorithm>

#include "base/text/interface_language.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

using background::Tide;

constexpr int64_t kMinute = 60'000, kHour = 60 * kMinute, kDay = 24 * kHour;

// Keeps one unit and rounds down: 7,260,000 ms, two hours and a minute, becomes "2h".
std::string duration_text(int64_t ms) {
    if (ms < kMinute) return translate("now");
    if (ms < kHour) return translate("{n}m", {{"n", std::to_string(ms / kMinute)}});
    if (ms < kDay) return translate("{n}h", {{"n", std::to_string(ms / kHour)}});
    return translate("{n}d", {{"n", std::to_string(ms / kDay)}});
}

struct Unit {
    char letter;
    Phrase one, many;
};
constexpr Unit kUnits[] = {{'d', "Every day"_t, "Every {n} days"_t},
                           {'h', "Every hour"_t, "Every {n} hours"_t},
                           {'m', "Every minute"_t, "Every {n} minutes"_t},
                           {'s', "Every {n} seconds"_t, "Every {n} seconds"_t}};

}  // namespace

// Tries the forms with a time of day first, then a count with a unit letter: "30m" splits into 30
// and 'm'.
std::string schedule_description(std::string_view schedule) {
    for (const auto& [word, text] : {std::pair<std::string_view, Phrase>{"daily ", "Every day at {time}"_t},
                                     {"weekdays ", "Weekdays at {time}"_t}})
        if (schedule.starts_with(word))
            return translate(text, {{"time", std::string(schedule.substr(word.size()))}});
    // Has to come before back(), which must not be called on an empty view.
    if (schedule.empty()) return {};
    const auto unit = std::ranges::find(kUnits, schedule.back(), &Unit::letter);
    const auto count = read_number<uint64_t>(schedule.substr(0, schedule.size() - 1));
    // What can't be put into words is shown as written: an unknown unit, a zero, or a number too
    // big for 64 bits.
    if (unit == std::end(kUnits) || !count || *count == 0) return std::string(schedule);
    return translate_count(*count, unit->one, unit->many);
}

// The order decides: paused hides running, and running hides the next run.
std::string tide_status_text(const Tide& tide, int64_t now_ms) {
    if (tide.paused) return translate("Paused");
    if (tide.last_status == "running") return translate("Running now");
    if (tide.next_run_ms <= 0) return {};
    // Also takes in a time already past, so duration_text below gets more than a minute and can't
    // answer "now".
    if (tide.next_run_ms <= now_ms + kMinute) return translate("Next run soon");
    return translate("Next run in {time}", {{"time", duration_text(tide.next_run_ms - now_ms)}});
}

std::string tide_last_run_text(const Tide& tide, int64_t now_ms) {
    if (tide.last_run_ms <= 0 || tide.last_status == "running") return {};
    const bool failed = tide.last_status == "failed";
    // A clock that was set back would make this negative; it then counts as just now.
    const int64_t passed = std::max<int64_t>(now_ms - tide.last_run_ms, 0);
    if (passed < kMinute) return translate(failed ? "Last run failed just now"_t : "Last run just now"_t);
    return translate(failed ? "Last run failed {time} ago"_t : "Last run {time} ago"_t,
                     {{"time", duration_text(passed)}});
}

std::string tide_access_label(std::string_view access) {
    return translate(access == "full"   ? "Full access"_t
                     : access == "edit" ? "Can edit files"_t
                                        : "Read only"_t);
}

}  // namespace zelk::app
