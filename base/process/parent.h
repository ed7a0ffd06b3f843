#pragma once
#include <sys/types.h>

namespace zelk {

// Ends this process, with its group where it leads one, soon after that process has ended: TERM first, and
// for good a few seconds later. For a process that serves another and would be left over without it.
void end_with(pid_t parent);

}  // namespace zelk
