#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::sessions {

// Why a stored session can't be opened and what helps, as everybody is told: "session abc is corrupt; run…".
// Empty where the error's own words say it all, as of one that is in use. The session's name and what its
// folder holds come from outside: the text is escaped where it is shown.
std::string unopenable_text(std::string_view id, const Error& error);

}  // namespace zelk::sessions
