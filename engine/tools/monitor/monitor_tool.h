#pragma once
#include "engine/tools/workshop.h"

namespace zelk::tools {

// Starts, lists and stops monitors: commands and reminders that write to the agent between and during its
// turns.
Tool monitor_tool(const Workshop& workshop);

}  // namespace zelk::tools
