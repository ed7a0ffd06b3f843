#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zelk {

// A moment on the calendar. All of these know the years 1970 to 9999 and answer nothing, or an empty text,
// for moments outside.
struct CalendarTime {
    int year{}, month{}, day{};  // both from 1
    int hour{}, minute{}, second{}, millisecond{};
    std::string zone;  // "UTC", "CET"…
};
std::optional<CalendarTime> utc_time(int64_t wall_ms);
std::optional<CalendarTime> local_time(int64_t wall_ms);  // UTC where the local zone isn't known

std::string utc_date(int64_t wall_ms);  // 2026-12-31

// 2026-12-31T08:05:00Z, or with three digits of milliseconds: both RFC 3339 and ISO 8601.
std::string rfc3339(int64_t wall_ms, bool milliseconds = false);

bool is_date(int year, int month, int day);

// The `Date` header of HTTP: "Thu, 31 Dec 2026 08:05:00 GMT", exactly. Milliseconds of the wall clock.
std::optional<int64_t> from_http_date(std::string_view text);

std::string time_ago(int64_t then_ms, int64_t now_ms);  // "5m ago", or the date after a week

}  // namespace zelk
