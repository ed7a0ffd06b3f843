#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/agent/events.h"

namespace zelk::agent {

// What only the person at the keyboard can settle. Checkpoints store the number.
enum class NeedUser : uint8_t { none, sign_in, quota, content_filter, rejected, too_long, daily_limit = 8 };

// The one line that tells the person about a turn's trouble with its model.
struct StatusLine {
    enum class Phase { clear, waiting, retrying, need_user } phase{};
    NeedUser need{};
    std::string text, short_text;  // short_text: where the space is narrow; empty: none
};

std::string wait_duration(uint64_t seconds);               // "7s", "5m 07s", "2h 05m"
std::string whole_duration(uint64_t seconds);              // "7s", "5m7s", "2h0m5s"
std::string_view failure_title(TurnFailureKind kind);      // "Connection lost"; empty: none
std::string_view failure_word(TurnFailureKind kind);       // "dropped"
std::optional<TurnFailureKind> as_failure(NeedUser need);  // the trouble that needs the person

enum class RetryReason : uint8_t {
    plain,
    compacting,
    resumed,
    signed_in,
    asked,
    content_filter,
    effort_dropped
};
struct RetryingText {
    RetryReason reason{};
    std::string_view title;
    unsigned try_number{}, repeat{};  // repeat: how often it was blocked in a row
    bool without_fast{};              // after trouble of the server
};
StatusLine retrying_line(const RetryingText& about);
StatusLine countdown_line(std::string_view title, uint64_t remaining_ms, unsigned next_try);
// Without a title the sign-in has expired; without a next try one is on its way.
StatusLine sign_in_line(std::string_view title, uint64_t waited_ms, std::optional<uint64_t> next_try_ms);
StatusLine need_user_line(NeedUser need);
StatusLine usage_limit_line(std::optional<uint32_t> resets_in_ms);

}  // namespace zelk::agent
