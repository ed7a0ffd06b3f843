#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/state/worktrees/record.h"
#include "app/state/worktrees/repository.h"

namespace zelk::app {

struct MergeOutcome {
    enum class Kind : uint8_t {
        merged,
        already_merged,
        conflicts,          // in these files; the base is unchanged
        main_folder_dirty,  // there is work in these files that the merge would write over
    } kind{};
    std::vector<std::string> files{};
};

// Brings the task's work into the base, in the main folder. Looks first at all that could go wrong; what
// stands in the way is named, and nothing has changed but that the worktree's own work is committed.
Result<MergeOutcome> merge_task_worktree(const GitCaller& caller, const WorktreeRecord& record,
                                         std::string_view title);

// Refuses what git would commit and nobody means: a conflict that isn't resolved, and a folder that is a
// repository of its own, of which only the name would be kept. `root` is where the work tree begins, `folder`
// what is to be committed of it. `marked` are the words for a {file} with conflict markers.
Result<void> check_committable(const GitCaller& caller, const std::string& root, const std::string& folder,
                               Phrase marked);

// Commits what the task left uncommitted.
Result<void> commit_worktree_changes(const GitCaller& caller, const std::string& root,
                                     std::string_view title);

// Which work of the main folder a merge that writes these paths would run over.
Result<std::vector<std::string>> main_folder_conflicts(const GitCaller& caller, const std::string& folder,
                                                       const std::vector<std::string>& incoming);

// After a merge that nobody waited for: one that stopped half way is taken back, unless somebody has begun to
// resolve it. With the machine's power git itself may have ended: then its lock is there, and no git that
// holds it. Has the base all of the task's work?
Result<bool> settle_merge(const GitCaller& caller, const WorktreeRecord& record, bool is_locked_by_dead);

}  // namespace zelk::app
