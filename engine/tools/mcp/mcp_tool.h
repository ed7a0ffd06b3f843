#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "engine/config/context_limits.h"
#include "engine/extensions/mcp/catalog/catalog.h"
#include "engine/tools/answer.h"
#include "engine/tools/workshop.h"

namespace zelk::tools {

// A server's tool as one of ours. What the model read of it is what runs: if the server has changed it since,
// the call is refused. `selected_by`: the tool through which the model chose it. `with_instructions`: those
// of its server stand with it.
Tool mcp_tool(extensions::mcp::CatalogToolRef tool, const Workshop& workshop, std::string selected_by,
              bool with_instructions = true);

// For a call of one whose arguments the model can only have guessed.
ToolOutput not_offered(std::string_view name);

// What the model reads of it, with its server's instructions; too large a one is left out, which `notice`
// tells the person.
struct McpDefinition {
    ToolDefinition definition;
    std::string refused, notice;
};
McpDefinition define_mcp_tool(const extensions::mcp::CatalogTool& tool, std::string_view instructions,
                              const config::ContextLimits& limits);

}  // namespace zelk::tools
