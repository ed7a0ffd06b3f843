#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

// Lets the model start named subagents and work with them; a subagent writes to who started it.
Tool subagent_tool();

}  // namespace zelk::tools
