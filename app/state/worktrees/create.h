#pragma once
#include <string>
#include <string_view>

#include "app/state/worktrees/record.h"
#include "app/state/worktrees/repository.h"

namespace zelk::app {

// A new worktree of the folder's repository, on a branch of its own that begins at the commit that is checked
// out. It stands in the list, and as begun work with that message, before git makes anything; a failure
// leaves neither. Blocks, for as long as the person's hooks and filters take.
Result<WorktreeRecord> create_task_worktree(background::AppStore& store, const std::string& folder,
                                            std::string_view title, std::string_view message,
                                            const Cancel& cancel);

// Takes back what create_task_worktree made, as if it had never been.
Result<void> forget_new_worktree(background::AppStore& store, const WorktreeRecord& record,
                                 const Cancel& cancel);

}  // namespace zelk::app
