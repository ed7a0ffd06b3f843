#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

// Asks the gateway to search the web, and gives the model sources to cite.
Tool web_search_tool();

}  // namespace zelk::tools
