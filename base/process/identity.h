#pragma once
#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

// What /proc says about a process. The kernel gives a number out again once its process is gone; number and
// start time together name one process of this boot.
struct ProcessStatus {
    uint64_t start_time{};                // clock ticks after boot
    std::chrono::nanoseconds cpu_time{};  // its own and that of the children it waited for
    pid_t parent{};
    bool dead{};  // ended, perhaps not reaped
    bool stopped{};
};
// ProcessNotFound when it ended; ProcessIdentityUnavailable when /proc can't be read or understood.
Result<ProcessStatus> process_status(pid_t pid);
Result<ProcessStatus> parse_process_status(std::string_view stat_line);

// A text that names one process for good, to be kept in files: "linux:BOOT:START".
Result<std::string> process_identity(pid_t pid);  // InvalidPid, and the errors above
bool is_process_identity(std::string_view text);  // also of another system: "macos:BOOT:SECONDS:MICROSECONDS"

// Whether the process with this number is still the one that was recorded.
enum class SameProcess { yes, gone, another, unknown };
SameProcess same_process(pid_t pid, std::string_view identity);

}  // namespace zelk
