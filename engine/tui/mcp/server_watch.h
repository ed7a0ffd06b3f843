#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/extensions/mcp/runtime/servers.h"
#include "engine/tui/app/features.h"

namespace zelk::tui {

// Connects to the folder's servers once a session is open, and says which of them need the person.
std::unique_ptr<Feature> watch_servers(Face& face);

// What the last row says of them: one that needs somebody, or how many do; mostly nothing.
struct ServerNewsLine {
    std::vector<extensions::mcp::ServerState> servers;  // that may be named
    std::string signing_in;
    size_t config_problems{}, connecting{};
};
std::string server_news_line(const ServerNewsLine& line);

}  // namespace zelk::tui
