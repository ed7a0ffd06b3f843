/*
 * Turns the text of a schedule into a TideSchedule, back into the form that is kept, and into the
 * next moment it is due. An every_ms above 0 makes it an interval; with 0 the minute and the
 * weekdays count, read by the local time zone. The calls share no state of their own.
 */
#include "background/tides/schedule.h"

#include <fmt/format.h>

#include <ctime>

#include "base/text/cut.h"
#include "base/text/number.h"
#include "engine/sessions/monitor_file.h"

namespace zelk::background {
namespace {

std::unexpected<Error> invalid() {
    return fail("InvalidSchedule",
                "The schedule must be an interval such as 30m, 2h or 1d, or a daily time such as 08:00");
}

bool take_leading(std::string_view& text, std::string_view word) {
    if (!text.starts_with(word)) return false;
    text = trim(text.substr(word.size()), " \t");
    return true;
}

long seconds_from_utc(time_t at) {
    std::tm there{};
    return ::localtime_r(&at, &there) ? there.tm_gmtoff : 0;
}

// When clocks show this time, which is given as if they were on UTC. Of an hour that comes twice it is the
// first, each time that one asks; a time that is left out counts by the clock before the change. mktime()
// promises neither.
time_t moment_on_the_wall(time_t shown) {
    // Two days to either side give the offsets before and after a change of the clocks. If they go
    // from UTC+1 to UTC+2 at 02:00, a shown 02:30 is 01:30 UTC by the old offset and 00:30 UTC by
    // the new one. Neither shows 02:30 again, so the old one is taken, which the wall shows as
    // 03:30.
    constexpr time_t kSurelyBefore = 2 * 86'400;
    const time_t by_old_clock = shown - seconds_from_utc(shown - kSurelyBefore),
                 by_new_clock = shown - seconds_from_utc(shown + kSurelyBefore);
    auto is_right = [&](time_t at) { return at + seconds_from_utc(at) == shown; };
    return is_right(by_old_clock) || !is_right(by_new_clock) ? by_old_clock : by_new_clock;
}

}  // namespace

Result<TideSchedule> parse_tide_schedule(std::string_view text) {
    text = trim(text);
    const size_t colon = text.find(':');
    if (colon == text.npos) {
        const auto every = sessions::read_interval(text);
        if (!every) return invalid();
        return TideSchedule{.every_ms = static_cast<int64_t>(*every)};
    }
    TideSchedule schedule;
    // A bare "8:05" is daily too.
    if (!take_leading(text, "daily")) schedule.weekdays = take_leading(text, "weekdays");
    const size_t digits = text.find(':');
    // One or two digits before the colon and exactly two after it: "8:05" has its colon at 1 and a
    // size of 4.
    if (digits < 1 || digits > 2 || text.size() != digits + 3 ||
        text.find_first_not_of("0123456789:") != text.npos)
        return invalid();
    const auto hour = read_number<int>(text.substr(0, digits)),
               minute = read_number<int>(text.substr(digits + 1));
    if (!hour || !minute || *hour > 23 || *minute > 59) return invalid();
    schedule.minute = *hour * 60 + *minute;
    return schedule;
}

std::string tide_schedule_text(const TideSchedule& schedule) {
    if (!schedule.every_ms)
        return fmt::format("{} {:02}:{:02}", schedule.weekdays ? "weekdays" : "daily", schedule.minute / 60,
                           schedule.minute % 60);
    struct Unit {
        char letter;
        int64_t ms;
    };
    // The largest unit that divides evenly wins: 7'200'000 is "2h", but 5'400'000 is "90m".
    for (Unit unit : {Unit{'d', 86'400'000}, Unit{'h', 3'600'000}, Unit{'m', 60'000}})
        if (schedule.every_ms % unit.ms == 0)
            return fmt::format("{}{}", schedule.every_ms / unit.ms, unit.letter);
    return fmt::format("{}s", schedule.every_ms / 1000);
}

int64_t next_tide_run(const TideSchedule& schedule, int64_t now_ms) {
    // Stays at the largest value instead of overflowing.
    if (schedule.every_ms)
        return now_ms > INT64_MAX - schedule.every_ms ? INT64_MAX : now_ms + schedule.every_ms;
    ::tzset();  // the person may have travelled since this process began
    const time_t now = now_ms / 1000;
    std::tm today{};
    if (!::localtime_r(&now, &today)) return INT64_MAX;
    for (int days = 0; days < 9; ++days) {
        std::tm then{};
        then.tm_year = today.tm_year;
        then.tm_mon = today.tm_mon;
        // May run past the end of the month; timegm() puts that right and fills in tm_wday, so the
        // weekday can only be checked after it.
        then.tm_mday = today.tm_mday + days;
        then.tm_hour = schedule.minute / 60;
        then.tm_min = schedule.minute % 60;
        const time_t at = moment_on_the_wall(::timegm(&then));
        // Strictly later, so a run that begins on its minute isn't planned for that minute again.
        if (int64_t(at) * 1000 <= now_ms) continue;
        if (schedule.weekdays && (then.tm_wday == 0 || then.tm_wday == 6)) continue;
        return int64_t(at) * 1000;
    }
    return INT64_MAX;
}

}  // namespace zelk::background
