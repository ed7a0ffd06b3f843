/*
 * Converts between milliseconds since 1970 and calendar dates, in UTC or local time, and writes
 * and reads them as text. Times from 1970 to the end of 9999 go through `on_calendar`; what lies
 * outside comes back as no value, which the writers turn into empty text or "unknown". The way
 * back counts days with `days_since_1970`, which also tells `is_date` how long a month is.
 */
#include "base/sync/date.h"

#include <fmt/format.h>
#include <time.h>

#include <algorithm>
#include <array>
#include <climits>

#include "base/contains.h"

namespace zelk {
namespace {

constexpr int64_t kDayMs = 86'400'000;
constexpr int64_t kLast = 253'402'300'799'999;  // the end of the year 9999

std::optional<CalendarTime> on_calendar(int64_t wall_ms, bool local) {
    if (wall_ms < 0 || wall_ms > kLast) return {};
    time_t seconds = wall_ms / 1000;
    tm fields{};
    // West of Greenwich the first hours of 1970 are still 1969 in local time; those are given in
    // UTC instead, and so is a time that can't be converted.
    bool is_local = local && ::localtime_r(&seconds, &fields) && fields.tm_year >= 70;
    if (!is_local) ::gmtime_r(&seconds, &fields);
    return CalendarTime{.year = fields.tm_year + 1900,
                        .month = fields.tm_mon + 1,
                        .day = fields.tm_mday,
                        .hour = fields.tm_hour,
                        .minute = fields.tm_min,
                        .second = fields.tm_sec,
                        .millisecond = static_cast<int>(wall_ms % 1000),
                        .zone = is_local && fields.tm_zone ? fields.tm_zone : "UTC"};
}

constexpr std::array<std::string_view, 12> kMonths = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
constexpr std::array<std::string_view, 7> kWeekdays = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

// Answers -1 for anything but digits, which the range checks of the caller then refuse. There is
// no check for overflow: callers pass at most four characters.
int digits(std::string_view text) {
    int number = 0;
    for (char c : text) {
        if (c < '0' || c > '9') return -1;
        number = number * 10 + (c - '0');
    }
    return number;
}

// Of a date in the Gregorian calendar.
int64_t days_since_1970(int year, int month, int day) {
    // Years are counted from March here, so that a leap day is the last day of its year.
    int64_t y = month > 2 ? year : year - 1;
    // Rounds down for negative years too: -1 belongs to era -1, where plain division would give 0.
    int64_t era = (y >= 0 ? y : y - 399) / 400;
    int64_t year_of_era = y - era * 400;
    // Days before the month, counted from March: 0 for March, 155 / 5 = 31 for April, 308 / 5 = 61
    // for May. January 1 comes to 306.
    int64_t day_of_year = (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + day - 1;
    // For 1970-01-01 the year is 1969, so era 4 and year 369: 584,388 + 134,685 + 92 - 3 + 306 is
    // 719,468, which leaves 0.
    return era * 146'097 + year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year - 719'468;
}

}  // namespace

std::optional<CalendarTime> utc_time(int64_t wall_ms) { return on_calendar(wall_ms, false); }
std::optional<CalendarTime> local_time(int64_t wall_ms) { return on_calendar(wall_ms, true); }

// The first ten characters are the date, as years have four digits up to 9999. Out of range, the
// empty text stays empty.
std::string utc_date(int64_t wall_ms) { return rfc3339(wall_ms).substr(0, 10); }

std::string rfc3339(int64_t wall_ms, bool milliseconds) {
    auto at = utc_time(wall_ms);
    if (!at) return {};
    std::string text = fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", at->year, at->month, at->day,
                                   at->hour, at->minute, at->second);
    return text + (milliseconds ? fmt::format(".{:03}Z", at->millisecond) : "Z");
}

bool is_date(int year, int month, int day) {
    if (month < 1 || month > 12 || day < 1) return false;
    // The month is as long as the way to the first of the next one: 29 days for February 2024, 28
    // for 1900. December looks to January of the year after.
    int next_year = month == 12 ? year + 1 : year, next_month = month == 12 ? 1 : month + 1;
    return day <= days_since_1970(next_year, next_month, 1) - days_since_1970(year, month, 1);
}

std::optional<int64_t> from_http_date(std::string_view text) {
    // "Thu, 31 Dec 2026 08:05:00 GMT"
    if (text.size() != 29 || text.substr(3, 2) != ", " || text[7] != ' ' || text[11] != ' ' ||
        text[16] != ' ' || text[19] != ':' || text[22] != ':' || text.substr(25) != " GMT" ||
        !contains(kWeekdays, text.substr(0, 3)))
        return {};
    // An unknown name is found at the end, index 12, and gives month 13, which `is_date` refuses.
    int month = static_cast<int>(std::ranges::find(kMonths, text.substr(8, 3)) - kMonths.begin()) + 1;
    int day = digits(text.substr(5, 2)), year = digits(text.substr(12, 4));
    int hour = digits(text.substr(17, 2)), minute = digits(text.substr(20, 2)),
        second = digits(text.substr(23, 2));
    if (year < 1970 || !is_date(year, month, day) || hour < 0 || hour > 23 || minute < 0 || minute > 59 ||
        second < 0 || second > 59)
        return {};
    // The example above is day 20,818 and 29,100 seconds, so 1,798,704,300,000. The weekday has to
    // be a known name but isn't compared with the date.
    return days_since_1970(year, month, day) * kDayMs + ((hour * 60 + minute) * 60 + second) * 1000;
}

std::string time_ago(int64_t then_ms, int64_t now_ms) {
    constexpr int64_t kMinute = 60'000, kHour = 60 * kMinute, kDay = 24 * kHour;
    int64_t age = 0;
    // A difference too large for 64 bits becomes the farthest age on its side.
    if (__builtin_sub_overflow(now_ms, then_ms, &age)) age = now_ms > then_ms ? INT64_MAX : INT64_MIN;
    // Times still to come have a negative age and end up here as well. Further down ages are
    // rounded down: 90 minutes are "1h ago".
    if (age < kMinute) return "just now";
    if (age < kHour) return fmt::format("{}m ago", age / kMinute);
    if (age < kDay) return fmt::format("{}h ago", age / kHour);
    if (age < 7 * kDay) return fmt::format("{}d ago", age / kDay);
    auto date = local_time(then_ms);
    return date ? fmt::format("{:04}-{:02}-{:02}", date->year, date->month, date->day) : "unknown";
}

}  // namespace zelk
