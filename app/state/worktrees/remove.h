#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "app/state/worktrees/record.h"
#include "app/state/worktrees/repository.h"

namespace zelk::app {

// What would go with a worktree.
struct RemovalReport {
    std::vector<std::string> changed, ignored;  // files, folders with a slash at their end
    uint64_t unique_commits{};                  // that the base lacks; they stay on the branch
    uint64_t detached_commits{};                // that are on no branch
    bool has_submodules{};

    bool has_unique_work() const { return !changed.empty() || detached_commits > 0; }
    bool operator==(const RemovalReport&) const = default;
};
Result<RemovalReport> removal_report(const GitCaller& caller, const WorktreeRecord& record);

struct WorktreeRemoved {
    bool branch_deleted{};  // only one whose work is all in the base
};
using RemoveOutcome = std::variant<WorktreeRemoved, RemovalReport>;

// Removes the worktree where nothing is lost, or where the person has agreed to lose just this. Else it stays
// as it is, and the answer says what would go. It is there with all that is in it, or gone, at each moment.
Result<RemoveOutcome> remove_worktree(const GitCaller& caller, const WorktreeRecord& record,
                                      const std::optional<RemovalReport>& confirmed);

// One that no task ever worked in, however far git came with it.
Result<void> undo_worktree(const GitCaller& caller, const WorktreeRecord& record);

// After a removal that was cut short: puts the worktree back or brings it to its end. Is it gone now?
Result<bool> settle_removal(const GitCaller& caller, const WorktreeRecord& record);

}  // namespace zelk::app
