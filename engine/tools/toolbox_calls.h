#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tools/tool.h"

namespace zelk::tools {

// Tools can be called through the tool "toolbox": the call that it stands for, of one of these tools. MCP's
// are left to it.
std::optional<ToolCall> resolve_toolbox_call(const std::vector<Tool>& tools, const ToolCall& call);

// The MCP tool ("mcp_…") that a call runs or opens, itself or through "toolbox"; empty when there is none.
std::string mcp_tool_of(const ToolCall& call);

}  // namespace zelk::tools
