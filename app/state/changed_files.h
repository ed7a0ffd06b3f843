#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "app/state/thread_state.h"

namespace zelk::app {

struct LineTotals {
    uint64_t added = 0, removed = 0;
};

// A file that calls of a task changed, with all that they did to it.
struct TouchedFile {
    std::string path;  // as the calls name it
    std::vector<DiffItem> changes{};
    LineTotals lines{};
    bool running = false, failed = false, deleted = false;  // of the last call
};
// In the order in which they were first touched. Every change is compared anew: it isn't for each frame.
std::vector<TouchedFile> touched_files(const ThreadState& thread);

}  // namespace zelk::app
