#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "app/state/thread_state.h"

namespace zelk::app {

struct LineTotals {
    uint64_t added = 0, removed = 0;
    bool has_more = false;  // added, that nobody counted
};

// A file that calls of a task changed, with all that they did to it. One that only failed edits name isn't.
struct TouchedFile {
    std::string path;  // as the calls name it
    LineTotals lines{};
    bool running = false, failed = false, deleted = false;  // of the last call
};

// The files of one task, in the order in which they were first touched, without what was undone. Calls that
// are over are compared once.
class TouchedFiles {
public:
    const std::vector<TouchedFile>& of(const ThreadState& thread);

private:
    std::string thread_;
    std::vector<uint64_t> undone_;    // turns
    size_t over_ = 0;                 // items, whose files are…
    size_t messages_ = 0;             // of the person, among them
    std::vector<TouchedFile> known_;  // …these
    std::vector<TouchedFile> files_;
};

}  // namespace zelk::app
