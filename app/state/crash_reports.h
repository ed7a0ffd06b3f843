/*
 * Tells of the newest crash report.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace zelk::app {

struct CrashReport {
    std::string path;
    int64_t seconds = 0;  // since 1970
};
// None when no regular file is there.
std::optional<CrashReport> newest_crash_report();

std::string crash_age(const CrashReport& report);  // "3 h ago"

}  // namespace zelk::app
