#pragma once
#include "engine/conversation/asked_part.h"
#include "engine/policy/action.h"

namespace zelk::policy {

// All that a yes to this action allows. Nothing of it is cut; long runs of blanks, which would push the rest
// out of sight, are counted.
conversation::AskedParts asked_parts(const Action& action);

}  // namespace zelk::policy
