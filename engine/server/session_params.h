#pragma once
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/net/json_rpc.h"
#include "engine/extensions/mcp/config/server_entry.h"

// What the requests that open a session say about it. Errors are ready to be sent.
namespace zelk::server {

template <typename T>
using Read = std::expected<T, rpc::ErrorBody>;

struct SessionFolder {
    std::string path;                 // without links
    std::optional<std::string> gone;  // asked for, but no longer there
};
// `usual` is taken where the request names none, or one that is gone.
Read<SessionFolder> read_folder(json::Value params, const std::string& usual);
SessionFolder folder_at(const std::string& path, const std::string& usual);

// Whether records of what turns do are wanted, and with the texts of the conversation.
struct WantedRecords {
    bool with_content{};
};
Read<std::optional<WantedRecords>> read_hooks(json::Value params);
Read<std::optional<std::string>> read_system_prompt(json::Value params);
// The MCP servers that the client brings along, in its order.
Read<std::vector<extensions::mcp::ServerConfig>> read_mcp_servers(json::Value params);

}  // namespace zelk::server
