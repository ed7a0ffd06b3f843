#pragma once
#include <cstdint>
#include <string>

#include "base/files/folder.h"

namespace zelk::terminal {

inline constexpr uint64_t kMostOfAll = 512ull << 20;  // bytes on disk, of all terminals together

// What all terminals hold on the disk, as far as one process knows: it looks at the folders once, and again
// only when there may be too much. For one thread.
class Budget {
public:
    // `owners`: the folder with one of each session's own. Empty: nothing is watched.
    explicit Budget(std::string owners, uint64_t most) : owners_(std::move(owners)), most_(most) {}

    // As much more, or less, than before. Where it is too much, the oldest terminals that have ended lose
    // their output, then their screens. Those that run are their own process's affair.
    void add(int64_t bytes);
    // Even so it is too much: those that run must print over their own oldest output.
    bool is_tight() const { return total_ > most_; }

private:
    void look();

    const std::string owners_;
    const uint64_t most_;
    uint64_t total_{}, seen_{};  // seen_: when the folders were last looked at, while there is too much
    bool looked_{};
};

}  // namespace zelk::terminal
