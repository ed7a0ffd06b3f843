/*
 * Turns seconds into a short phrase by whole-number division. What is smaller than the units shown
 * is dropped, not rounded: 93,784 s give "1 d 2 h".
 */
#include "base/text/time_span.h"

#include <fmt/format.h>

namespace zelk {

std::string time_span(uint64_t seconds) {
    const uint64_t days = seconds / 86400, hours = seconds % 86400 / 3600, minutes = seconds % 3600 / 60;
    // A second unit of zero is left out: 86,460 s give "1 d".
    if (days > 0) return hours > 0 ? fmt::format("{} d {} h", days, hours) : fmt::format("{} d", days);
    if (hours > 0)
        return minutes > 0 ? fmt::format("{} h {} min", hours, minutes) : fmt::format("{} h", hours);
    return minutes > 0 ? fmt::format("{} min", minutes) : "under a minute";
}

}  // namespace zelk
