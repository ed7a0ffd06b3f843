#pragma once
#include <string>
#include <string_view>

#include "engine/extensions/mcp/runtime/servers.h"

// How a server is, in the words that each face shows.
namespace zelk::extensions::mcp {

// "ready · 12 tools", "needs login"… `compact` leaves out what an idle server hints at.
std::string status_phrase(const ServerState& server, bool compact = false);

// One word for programs: "ready", "needs_login", "waiting_for_approval"…
std::string_view status_word(const ServerState& server);

// Whether a person should look at it.
bool needs_attention(const ServerState& server);

// "2 tools: a name or schema is missing"; empty when all could be offered.
std::string left_out_phrase(const ToolList& tools);
struct LeftOut {
    uint32_t count{};
    std::string_view reason;
};
LeftOut left_out(const ToolList& tools);

}  // namespace zelk::extensions::mcp
