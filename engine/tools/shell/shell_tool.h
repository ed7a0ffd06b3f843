#pragma once
#include <string>

#include "engine/tools/tool.h"

namespace zelk::tools {

// Runs commands in the user's shell. Those that go on after a call live until the last copy of this tool
// goes. `program`: this one, as the file that can be started.
Tool shell_tool(std::string program = "/proc/self/exe");

}  // namespace zelk::tools
