#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "app/state/changed_files.h"
#include "app/state/git/git_status.h"

namespace zelk::app {

struct ReviewEntry {
    std::string path;  // from the folder on, where it lies in it
    uint64_t added = 0, removed = 0;
    bool failed = false, running = false, deleted = false;
};

// What the task changed, and what else differs from the last commit. Made anew when one of these changes.
class ReviewEntries {
public:
    const std::vector<ReviewEntry>& of(const ThreadState* thread, const GitStatus& git,
                                       const std::string& folder);

    size_t of_task() const { return of_task_; }    // the first so many
    size_t unlisted() const { return unlisted_; }  // how many more differ from the last commit
    size_t files() const { return entries_.size() + unlisted_; }
    const LineTotals& lines() const { return lines_; }  // of all files

private:
    TouchedFiles touched_;
    size_t made_of_ = 0;  // a hash
    std::vector<ReviewEntry> entries_;
    size_t of_task_ = 0, unlisted_ = 0;
    LineTotals lines_;
};

}  // namespace zelk::app
