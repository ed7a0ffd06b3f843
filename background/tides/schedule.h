#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::background {

// When a tide runs: each so many milliseconds, or at a time of the day on the wall of that day.
struct TideSchedule {
    int64_t every_ms{};  // 0: by the day
    int minute{};        // after midnight
    bool weekdays{};     // Monday to Friday
    bool operator==(const TideSchedule&) const = default;
};

// "30s" to "30d", "8:05", "daily 08:05", "weekdays 08:05". InvalidSchedule.
Result<TideSchedule> parse_tide_schedule(std::string_view text);
std::string tide_schedule_text(const TideSchedule& schedule);  // as it is kept: "2h", "daily 08:05"

// The first run after this moment of the wall clock, in milliseconds.
int64_t next_tide_run(const TideSchedule& schedule, int64_t now_ms);

}  // namespace zelk::background
