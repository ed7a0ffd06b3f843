#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "engine/extensions/mcp/server_question.h"
#include "engine/server/client.h"
#include "engine/server/initialize.h"

namespace zelk::server {

// What the session's MCP servers want to know from the person, asked at the client: forms, and links to open,
// whose end the client hears of. Any thread.
class ServerQuestions {
public:
    ServerQuestions(Client& client, const ClientAbilities& abilities, std::string session_id)
        : client_(client), abilities_(abilities), session_id_(std::move(session_id)) {}

    // McpInputRequired: it is asked as an agent's question is. UnsupportedMode where the client shows no such
    // question; Cancelled, Timeout, and what is wrong with the question or its answer.
    Result<extensions::ServerAnswer> ask(const extensions::ServerQuestion& question, const Cancel& withdrawn);
    void take(const extensions::ServerNews& news);

private:
    struct Link {                         // that somebody has opened, or is asked to
        std::string call_id, server, id;  // the last: as JSON
        std::string known_as;             // at the client
    };
    std::vector<Link>::iterator find(const extensions::ServerQuestion& question);
    Result<void> remember(const extensions::ServerQuestion& question);
    void name(const extensions::ServerQuestion& question, const std::string& known_as);
    void forget(const extensions::ServerQuestion& question);

    Client& client_;
    const ClientAbilities& abilities_;
    const std::string session_id_;
    std::mutex mutex_;
    std::vector<Link> links_;
};

}  // namespace zelk::server
