#pragma once
#include <string>
#include <vector>

#include "engine/policy/action.h"

namespace zelk::agent {

// All changes of files that these sessions and their subagents made, as far as their logs can be read: each
// one's oldest first. `workspace`: where they worked, if they don't say.
std::vector<policy::UnseenChange> earlier_changes(const Texts& sessions, const std::string& workspace);

}  // namespace zelk::agent
