/*
 * Wakes the MCP servers that a session's client brought along and tells the person which servers
 * can't be used. why_not turns one server's state into a sentence or an empty string, and
 * tell_trouble passes that on when it differs from what session.servers_told holds under the
 * server's name. start_servers calls tell_trouble once itself; later changes reach it through the
 * watch and the server's queue.
 */
#include "engine/server/session_servers.h"

#include <fmt/format.h>

#include "base/text/display.h"
#include "engine/server/open_sessions.h"
#include "engine/tools/mcp/folder_servers.h"

namespace zelk::server {
namespace {

namespace mcp = extensions::mcp;

constexpr size_t kNameBytes = 160;

// For the person. Empty while it works, or may soon.
std::string why_not(const mcp::ServerState& state) {
    const mcp::ServerEntry& entry = state.entry;
    const mcp::ServerStatus& status = state.status;
    const std::string name = short_line(entry.name, kNameBytes);
    if (entry.held == mcp::Held::not_supported)
        return fmt::format("MCP server '{}' is unavailable: {}", name, mcp::words_for_held(entry));
    if (entry.held == mcp::Held::waiting_for_approval)
        return fmt::format("{0} is waiting for approval: /mcp approve {0}.", name);
    if (status.is_locked() && entry.source == mcp::Source::client)
        return fmt::format(
            "{} needs a login. Add an Authorization header for it in the editor's MCP server settings.",
            name);
    if (status.is_locked()) return fmt::format("{0} needs a login. Sign in with: /mcp login {0}", name);
    // A server that is retrying after it has been ready yields an empty string here; one that has
    // never been ready is reported.
    const bool over = entry.held != mcp::Held::no || status.phase == mcp::ServerPhase::failed ||
                      (status.phase == mcp::ServerPhase::retrying && !status.has_been_ready);
    return over ? mcp::server_unavailable(state, true) : std::string();
}

void tell_trouble(ActiveSession& session) {
    for (const mcp::ServerState& state : session.agent()->workshop.servers->states()) {
        // Forgetting the last remark lets the same trouble be told again after a recovery.
        if (state.status.phase == mcp::ServerPhase::ready) session.servers_told.erase(state.entry.name);
        const std::string why = why_not(state);
        if (why.empty()) continue;
        // A new name gets an empty text here, which differs from the reason, so the first trouble
        // is told and an unchanged one isn't repeated.
        std::string& told = session.servers_told[state.entry.name];
        if (told != why) session.host.remark(told = why, true);
    }
}

}  // namespace

void start_servers(ServerState& server, ActiveSession& session) {
    const auto servers = session.agent()->workshop.servers;
    // The callback keeps the id and not the session, which may be closed by the time the queue
    // runs the task; find_session then yields null.
    session.servers_watch = servers->watch([&server, id = session.id()] {
        server.queue.post([&server, id] {
            if (ActiveSession* open = find_session(server, id)) tell_trouble(*open);
        });
    });
    if (const std::string notice = servers->refresh(); !notice.empty()) session.host.remark(notice, true);
    if (const auto catalog = servers->catalog())
        for (const mcp::ServerState& state : servers->states())
            if (state.entry.held == mcp::Held::no && state.entry.source == mcp::Source::client)
                catalog->servers().wake(state.entry.name);
    tell_trouble(session);
}

}  // namespace zelk::server
