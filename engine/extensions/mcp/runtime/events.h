#pragma once
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "engine/extensions/mcp/connection/session.h"
#include "engine/extensions/mcp/values.h"

// What is told of running servers, by whoever runs them. They are known by the key of their launch.
namespace zelk::extensions::mcp {

// What ends the calls of a server that isn't configured any more, or in another way.
inline constexpr std::string_view kStoppedByConfig = "the MCP config changed, and zelk stopped the server";

struct ServerChanged {
    std::string server;
    ServerStatus status;
};
struct ToolsKnown {  // to all who wanted them; null: they can't be had now, as the status says
    std::string server;
    std::shared_ptr<const ToolList> tools;
};
struct ServerAsks {
    std::string server;
    Question question;
    std::vector<uint32_t> calls;  // that it works on, where it doesn't say for which it asks
};
struct LinkOver {
    std::string server;
    std::string link_id;  // the person is through with that one
};
using RegistryEvent =
    std::variant<ServerChanged, ToolsKnown, CallEnded, CallMoved, ServerAsks, Withdrawn, LinkOver>;

}  // namespace zelk::extensions::mcp
