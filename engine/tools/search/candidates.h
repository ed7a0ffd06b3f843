#pragma once
#include <string>

#include "engine/workspace/walk/walk.h"

namespace zelk::tools {

// The files that a search looks at: those of the project below the folder, hidden folders only when asked
// for. Fails with FileNotFound where there is no folder that can be read, or with Cancelled.
Result<workspace::WalkResult> list_candidates(const std::string& folder, bool hidden_folders,
                                              const Cancel& cancel);

// What the list may lack, in lines for the end of an output.
std::string candidate_notes(const workspace::WalkResult& candidates);

}  // namespace zelk::tools
