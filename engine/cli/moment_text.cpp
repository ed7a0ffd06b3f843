#include "engine/cli/moment_text.h"

#include <fmt/format.h>

#include "base/sync/date.h"

namespace zelk::cli {

std::string clock_text(int64_t at_ms) {
    const auto time = local_time(at_ms);
    return time ? fmt::format("{:02}:{:02} {}", time->hour, time->minute, time->zone) : "unknown";
}

std::string day_text(int64_t at_ms) {
    constexpr std::string_view kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const auto time = local_time(at_ms);
    return time ? fmt::format("{} {}, {}", kMonths[time->month - 1], time->day, time->year) : "unknown";
}

std::string moment_text(int64_t at_ms) {
    return local_time(at_ms) ? day_text(at_ms) + " " + clock_text(at_ms) : "unknown";
}

}  // namespace zelk::cli
