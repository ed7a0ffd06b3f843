#pragma once
#include <string>
#include <vector>

#include "engine/policy/action.h"

namespace zelk::agent {

// All changes of files that stored sessions made, as far as their logs can be read: the oldest first.
std::vector<policy::UnseenChange> earlier_changes(const Texts& sessions, const std::string& workspace);

}  // namespace zelk::agent
