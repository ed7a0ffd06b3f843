#pragma once
#include "app/client_tools/client_tools.h"

// The rows of the table of tools, each in a file of its own name.
namespace zelk::app {

ClientTool memory_tool();
ClientTool todo_tool();

}  // namespace zelk::app
