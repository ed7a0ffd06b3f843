#pragma once
#include <string>

#include "base/git/walk.h"

namespace zelk::tools {

// The files that a search looks at: those of the project below the folder, hidden folders only when asked
// for. Fails with FileNotFound where there is no folder that can be read, or with Cancelled. What it names as
// `beyond` is relative to the workspace, as the model gives paths.
Result<git::WalkResult> list_candidates(std::string_view workspace_root, const std::string& folder,
                                        bool hidden_folders, const Cancel& cancel);

// What the list may lack, in lines for the end of an output. `held_back`: files that may not be read unasked.
std::string candidate_notes(const git::WalkResult& candidates, uint64_t held_back = 0);

}  // namespace zelk::tools
