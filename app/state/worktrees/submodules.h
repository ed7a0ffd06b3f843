#pragma once
#include <string>

#include "app/state/worktrees/repository.h"

namespace zelk::app {

// Git merges the name of a submodule's commit alone. The submodule stays where it was, so the next commit
// takes that back, and the commit itself may be nowhere but in the folder that the merge came from. Those
// that the last merge in `folder` moved follow it; `other` is that folder. Those that stand elsewhere stay.
Result<void> move_merged_submodules(const GitCaller& caller, const std::string& folder,
                                    const std::string& other);

}  // namespace zelk::app
