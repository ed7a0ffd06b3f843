#pragma once
#include <string>
#include <string_view>

namespace zelk::tools {

// What a call of a server's tool does, behind "Used": "Tracker to create issue". Empty without a tool.
std::string mcp_phrase(std::string_view server, std::string_view tool);

// The same from the name by which the model calls it; "an MCP tool" where that can be read in several ways.
std::string mcp_phrase_of(std::string_view name);

}  // namespace zelk::tools
