#pragma once
#include "engine/tools/workshop.h"

namespace zelk::tools {

// What isn't in the model's own list of tools, to be found, read and run by name: so far the tools of the
// folder's MCP servers. Without one there is no such tool.
std::optional<Tool> toolbox_tool(const Workshop& workshop);

}  // namespace zelk::tools
