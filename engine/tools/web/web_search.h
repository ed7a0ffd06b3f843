#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

// Asks the gateway to search the web, and gives the model sources to cite.
Tool web_search_tool();

// What a step offers where nobody searches: the set without that tool, or `last` when it is the same.
ToolSet without_web_search(const ToolSet& set, const ToolSet& last);

}  // namespace zelk::tools
