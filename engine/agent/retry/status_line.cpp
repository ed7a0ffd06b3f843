/*
 * Puts a turn's trouble with its model into words: a countdown to the next try, a try under way,
 * or something that the person has to settle. The line builders hold no state. They take times,
 * titles and try numbers from the caller and return a fresh StatusLine, so a countdown moves on by
 * building its line again. Milliseconds become whole seconds here before the duration helpers
 * format them, and one table supplies both the short words and the titles of failures.
 */
#include "engine/agent/retry/status_line.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/enum_words.h"
#include "base/text/time_span.h"

namespace zelk::agent {
namespace {

// `word` is the fixed word that turn_state.cpp writes into JSON, `title` the wording for a person.
// An empty title means there is none: quota has the word "quota" and no title.
struct KindRow {
    std::string_view word, title;
};
constexpr auto kKinds = enum_table<TurnFailureKind, KindRow>(
    {{TurnFailureKind(), {"none", ""}},
     {TurnFailureKind::offline, {"offline", "Offline"}},
     {TurnFailureKind::dropped, {"dropped", "Connection lost"}},
     {TurnFailureKind::server, {"server", "Gateway error"}},
     {TurnFailureKind::rate_limited, {"rate_limited", "Rate limited"}},
     {TurnFailureKind::too_long, {"too_long", "Conversation too long"}},
     {TurnFailureKind::rejected, {"rejected", ""}},
     {TurnFailureKind::sign_in, {"sign_in", ""}},
     {TurnFailureKind::quota, {"quota", ""}},
     {TurnFailureKind::daily_limit, {"daily_limit", ""}},
     {TurnFailureKind::content_filter, {"content_filter", "Blocked by the content filter"}},
     {TurnFailureKind::unreadable, {"unreadable", "Unreadable reply"}},
     {TurnFailureKind::refused, {"refused", "Gateway refused the login"}}});

// Never "0s": the next try is still ahead.
uint64_t seconds_left(uint64_t ms) { return std::max<uint64_t>(1, ms / 1000 + (ms % 1000 != 0)); }

StatusLine need_line(NeedUser need, std::string text, std::string short_text = {}) {
    return {StatusLine::Phase::need_user, need, std::move(text), std::move(short_text)};
}

}  // namespace

// The views point into the constant table, so they stay valid for the whole run.
std::string_view failure_title(TurnFailureKind kind) { return kKinds[kind].title; }
std::string_view failure_word(TurnFailureKind kind) { return kKinds[kind].word; }

// NeedUser::none gives an empty optional, so a line that asks for nothing leaves `need` unset in
// the turn's state.
std::optional<TurnFailureKind> as_failure(NeedUser need) {
    switch (need) {
        case NeedUser::sign_in: return TurnFailureKind::sign_in;
        case NeedUser::quota: return TurnFailureKind::quota;
        case NeedUser::content_filter: return TurnFailureKind::content_filter;
        case NeedUser::rejected: return TurnFailureKind::rejected;
        case NeedUser::too_long: return TurnFailureKind::too_long;
        case NeedUser::daily_limit: return TurnFailureKind::daily_limit;
        case NeedUser::none: break;
    }
    return {};
}

// Shows two units at most and pads the smaller one: 307 gives "5m 07s". From an hour on the
// seconds are dropped, so 7500 gives 2 hours and 300 / 60 minutes, "2h 05m".
std::string wait_duration(uint64_t seconds) {
    if (seconds < 60) return fmt::format("{}s", seconds);
    if (seconds < 3600) return fmt::format("{}m {:02}s", seconds / 60, seconds % 60);
    return fmt::format("{}h {:02}m", seconds / 3600, seconds % 3600 / 60);
}

// Loses no second, unlike wait_duration(). Zero minutes are left out below an hour but written
// above it: 7 gives "7s", 7205 gives "2h0m5s".
std::string whole_duration(uint64_t seconds) {
    const uint64_t minutes = seconds / 60 % 60;
    if (seconds >= 3600) return fmt::format("{}h{}m{}s", seconds / 3600, minutes, seconds % 60);
    return minutes ? fmt::format("{}m{}s", minutes, seconds % 60) : fmt::format("{}s", seconds);
}

StatusLine retrying_line(const RetryingText& about) {
    auto text = [&]() -> std::string {
        switch (about.reason) {
            // Each of the other reasons returns its own text, so only a plain retry goes on to the
            // lines after the switch.
            case RetryReason::plain: break;
            case RetryReason::compacting: return "Conversation too long · compacting, then retrying";
            case RetryReason::resumed:
                return fmt::format("Resuming the interrupted request (try {})", about.try_number);
            case RetryReason::signed_in:
                return fmt::format("Signed in · retrying (try {})", about.try_number);
            case RetryReason::asked: return fmt::format("Retrying (try {})", about.try_number);
            case RetryReason::content_filter:
                return fmt::format("Blocked by the content filter · retrying ({}/3)", about.repeat);
            case RetryReason::effort_dropped: return "Retrying without the effort change";
        }
        // This goes before the title: the text names the gateway itself, and `title` is not read.
        if (about.without_fast)
            return fmt::format("Gateway error · retrying without Fast (try {})", about.try_number);
        return fmt::format("{} · retrying (try {})", about.title, about.try_number);
    };
    return {StatusLine::Phase::retrying, {}, text(), {}};
}

// The time left is rounded up: 4200 ms reads "5s", and 0 ms still reads "1s".
StatusLine countdown_line(std::string_view title, uint64_t remaining_ms, unsigned next_try) {
    return {StatusLine::Phase::waiting,
            {},
            fmt::format("{} · retrying in {} (try {})", title, wait_duration(seconds_left(remaining_ms)),
                        next_try),
            {}};
}

StatusLine sign_in_line(std::string_view title, uint64_t waited_ms, std::optional<uint64_t> next_try_ms) {
    // 999 * 3600 + 59 * 60 = 3599940, which holds the hours to three digits however long the wait
    // gets.
    constexpr uint64_t kLongest = 3599940;  // 999h 59m
    std::string waiting = fmt::format("{} · waiting {}", title.empty() ? "Sign-in expired" : title,
                                      wait_duration(std::min(waited_ms / 1000, kLongest)));
    // Time waited is rounded down and time left is rounded up: after 61999 ms, with 1200 ms to go,
    // the line says "waiting 1m 01s · next try in 2s".
    std::string next = next_try_ms ? " · next try in " + wait_duration(seconds_left(*next_try_ms))
                                   : std::string(" · trying again");
    // The narrow form is the same line without its part about the next try.
    return need_line(NeedUser::sign_in, waiting + next, waiting);
}

StatusLine need_user_line(NeedUser need) {
    switch (need) {
        case NeedUser::quota: return need_line(need, "Out of credits");
        case NeedUser::content_filter:
            return need_line(need, "Blocked by the content filter · press Esc and rephrase",
                             "Blocked by content filter · Esc, then rephrase");
        case NeedUser::rejected: return need_line(need, "The provider rejected this request · press Esc");
        case NeedUser::too_long:
            return need_line(need, "Still too long after compacting · press Esc and shorten your message",
                             "Still too long · Esc, then shorten it");
        // Serves daily_limit, and usage_limit_line() relies on it when the time of the reset is
        // missing or zero.
        default: return need_line(need, "Usage limit reached");
    }
}

StatusLine usage_limit_line(std::optional<uint32_t> resets_in_ms) {
    constexpr std::string_view kReached = "Usage limit reached";
    if (resets_in_ms.value_or(0) == 0) return need_user_line(NeedUser::daily_limit);
    // Rounds up, so 90500 ms becomes 91 s. Widening comes first, as adding 999 near the top of 32
    // bits would wrap round to a tiny number.
    const uint64_t seconds = (uint64_t{*resets_in_ms} + 999) / 1000;
    return need_line(NeedUser::daily_limit, fmt::format("{} · resets in {}", kReached, time_span(seconds)),
                     seconds < 60 ? std::string(kReached) : std::string());
}

}  // namespace zelk::agent
