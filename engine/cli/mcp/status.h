#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/mcp/config/launch.h"
#include "engine/extensions/mcp/runtime/servers.h"

// The MCP servers of a folder in the reports of `status` and `doctor`.
namespace zelk::cli::mcp {

struct ServersReport {
    struct Server {
        std::string name;
        std::string_view source, scope, admission, transport;  // admission: empty where nobody approves
        bool required{};
        std::string_view connection = "not_checked", authentication = "not_checked";
    };
    std::vector<Server> servers;
    std::vector<std::string> issues;
    std::string error;     // why none is known
    std::string warning;   // "suspicious_server_key key=mcpServer additional_matches=0"
    bool checked = false;  // they were asked
};

// The `warning` of the user's own file alone, for who begins a session; empty as a rule.
std::string user_config_warning();

// As they are configured; none is started.
ServersReport report_servers(const std::string& workspace);
// With what came of starting them.
ServersReport report_servers(const extensions::mcp::ServerStates& states,
                             const extensions::mcp::ServerSet& configured);

std::string servers_json(const ServersReport& report);

}  // namespace zelk::cli::mcp
