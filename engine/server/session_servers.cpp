#include "engine/server/session_servers.h"

#include <fmt/format.h>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tools/mcp/folder_servers.h"

namespace zelk::server {
namespace {

namespace mcp = extensions::mcp;

constexpr size_t kNameBytes = 160;

// Empty while it works, or may soon.
std::string why_not(const mcp::ServerState& state) {
    const mcp::ServerEntry& entry = state.entry;
    if (entry.held == mcp::Held::not_supported)
        return fmt::format("MCP server '{}' is unavailable: {}",
                           cut_printable(collapse_white_space(entry.name), kNameBytes),
                           mcp::words_for_held(entry));
    const mcp::ServerStatus& status = state.status;
    const bool over = entry.held != mcp::Held::no || status.is_locked() ||
                      status.phase == mcp::ServerPhase::failed ||
                      (status.phase == mcp::ServerPhase::retrying && !status.has_been_ready);
    return over ? mcp::server_unavailable(state, false) : std::string();
}

void tell_trouble(ServerState& server) {
    ActiveSession& session = *server.session;
    for (const mcp::ServerState& state : session.agent()->workshop.servers->states()) {
        const std::string why = why_not(state);
        if (why.empty())
            session.servers_told.erase(state.entry.name);
        else if (session.servers_told.insert(state.entry.name).second)
            say(server, why, true);
    }
}

}  // namespace

void start_servers(ServerState& server) {
    ActiveSession& session = *server.session;
    const auto servers = session.agent()->workshop.servers;
    session.servers_watch = servers->watch([&server, id = session.id()] {
        server.queue.post([&server, id] {
            if (server.session && server.session->id() == id) tell_trouble(server);
        });
    });
    if (const std::string notice = servers->refresh(); !notice.empty()) say(server, notice, true);
    if (const auto catalog = servers->catalog())
        for (const mcp::ServerState& state : servers->states())
            if (state.entry.held == mcp::Held::no && state.entry.source == mcp::Source::client)
                catalog->servers().wake(state.entry.name);
    tell_trouble(server);
}

}  // namespace zelk::server
