#pragma once
#include <string>

#include "engine/tools/tool.h"

namespace zelk::tools {

// Runs commands in the user's shell. Those that go on after a call live until the last
// copy of this tool goes.
Tool shell_tool();

}  // namespace zelk::tools
