#pragma once
#include <string>

#include "engine/extensions/mcp/values.h"

namespace zelk::extensions::mcp {

// "its process exited with code 1; its last stderr lines: …": why a server can't be used, as a clause about
// it. Empty while nothing went wrong.
std::string describe_failure(const ServerStatus& status);

// What is wrong with it now, for those who look at it. Empty: nothing is.
std::string describe_error(const ServerStatus& status);

// The same, or the best that can be said of one that takes no call now.
std::string describe_unavailable(const ServerStatus& status);

}  // namespace zelk::extensions::mcp
