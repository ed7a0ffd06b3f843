#pragma once
#include "engine/tools/workshop.h"

namespace zelk::tools {

// What isn't in the model's own list of tools, to be found, read and run by name: skills, the tools of MCP
// servers, and the agent's own that are set to wait. A tool that is run so is that tool's call (see
// call_in_toolbox); this one finds and opens them.
Tool toolbox_tool(const Workshop& workshop);

}  // namespace zelk::tools
