#pragma once
#include <sys/types.h>

#include <cstdint>
#include <string_view>

#include "base/process/child.h"

// What a process takes, as the system tells it.
namespace zelk::test {

// In MiB: "VmRSS" is now, "VmHWM" the most so far, "Private_Dirty" what it shares with nobody. 0: this
// process.
double memory_mib(std::string_view what, pid_t process = 0);

// What this process takes more than when this was made, at the most.
class MoreMemory {
public:
    MoreMemory();
    double mib() const { return memory_mib("VmHWM") - before_; }

private:
    double before_;
};

// Runs the command to its end. A child's own count begins with what its parent had.
double most_mib_of(const Command& command);

// How often its threads have slept and gone on.
int64_t wakeups(pid_t process);

}  // namespace zelk::test
