#pragma once
#include <string>
#include <vector>

#include "base/error.h"

namespace zelk::json {
class Value;
}

namespace zelk::config {

// Which servers of a project's MCP file the user trusts in this workspace.
struct McpChoices {
    std::vector<std::string> enabled, disabled;  // listed in both: disabled
    bool enable_all{};
};

// As settings.json has them now. A file that can't be read is an error: it would not be known what was
// rejected. InvalidProjectMcpChoices, McpConfigInvalidStringArray.
Result<McpChoices> load_mcp_choices(const std::string& workspace);

// From a workspace's entry, which may be absent.
Result<McpChoices> parse_mcp_choices(const json::Value& entry);

}  // namespace zelk::config
