#include "engine/server/open_sessions.h"

#include <algorithm>

#include "engine/tools/mcp/folder_servers.h"

namespace zelk::server {

ActiveSession* find_session(const ServerState& server, std::string_view id) {
    const auto found = server.sessions.find(id);
    return found == server.sessions.end() ? nullptr : found->second.get();
}

bool any_busy(const ServerState& server) {
    return std::ranges::any_of(server.sessions, [](const auto& one) { return one.second->busy(); });
}

void end_session(ServerState& server, std::string_view id) {
    auto ended = server.sessions.extract(server.sessions.find(id));
    auto servers = ended.mapped()->agent()->workshop.servers;
    ended.mapped().reset();
    server.ending.wait_for(std::move(servers));
}

void replace_session(ServerState& server, std::string_view id) {
    ActiveSession& session = *find_session(server, id);
    {
        const auto agent = session.agent();
        const auto permissions = agent->access->now();
        const bool had_turn = agent->store->saved() || agent->dialogue.begun();
        server.replaced[session.id()] = {.opened_by = session.opened_by,
                                         .folder = agent->setup.workspace_root,
                                         .mode = permissions->mode,
                                         .model = agent->route.model,
                                         .grants = permissions->grants,
                                         .tools = agent->workshop.loaded->known(),
                                         .servers_told = std::move(session.servers_told),
                                         .store = had_turn ? nullptr : agent->store};
    }
    end_session(server, id);
}

void close_replaced(ServerState& server) {
    server.queue.post([&server] {
        std::vector<std::string> over;
        for (const auto& [id, session] : server.sessions) {
            if (id == server.newest || session->busy() || session->awaits_title) continue;
            // What would be lost with it: commands that run, and turns that found no room on the disk.
            if (!session->runs_commands() && session->agent()->store->save()) over.push_back(id);
        }
        for (const std::string& id : over) replace_session(server, id);
    });
}

}  // namespace zelk::server
