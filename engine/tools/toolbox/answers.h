#pragma once
#include <string>

#include "engine/config/context_limits.h"
#include "engine/extensions/mcp/catalog/tool_search.h"

namespace zelk::tools {

// What a search of the toolbox found, as JSON for the model: each tool with its arguments, within the limits.
// The last ones lose their arguments first, then their place.
struct ToolboxAnswer {
    std::string text, notice;  // the second for the person, when tools were left out
};
ToolboxAnswer search_answer(const extensions::mcp::ToolsFound& found, bool one_server,
                            const config::ContextLimits& limits);

}  // namespace zelk::tools
