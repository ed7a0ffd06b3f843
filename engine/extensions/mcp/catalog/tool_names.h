#pragma once
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::extensions::mcp {

// "mcp_files_read", as rules write it: what can't stand in a tool's name becomes "_".
std::string plain_tool_name(std::string_view server, std::string_view tool);

// Whether a tool of that server could have that name.
bool may_belong_to(std::string_view tool_name, std::string_view server);

// Names for the tools of all servers, by which the model calls them: at most 64 bytes, never the same for
// two, and always the same for one as long as the process lives. Any thread.
class ToolNames {
public:
    // McpToolNameTaken, McpToolNameLimitExceeded. `reserved` says whether another tool has a name.
    Result<std::string> name(std::string_view server, std::string_view tool,
                             const std::vector<std::string>& servers,
                             const std::function<bool(std::string_view)>& reserved);
    struct Owner {
        std::string server, tool;
    };
    std::optional<Owner> owner(std::string_view name) const;

private:
    mutable std::mutex mutex_;
    std::map<std::string, std::string, std::less<>> names_;  // by server and tool
    std::map<std::string, Owner, std::less<>> owners_;
};

}  // namespace zelk::extensions::mcp
