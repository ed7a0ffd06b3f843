#pragma once
#include <string>

#include "engine/tools/workshop.h"

namespace zelk::tools {

// Runs commands in the user's shell. Those that go on after a call are among the workshop's jobs.
Tool shell_tool(const Workshop& workshop);

}  // namespace zelk::tools
