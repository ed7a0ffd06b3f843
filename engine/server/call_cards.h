#pragma once
#include <map>
#include <mutex>

#include "engine/agent/events.h"
#include "engine/server/client.h"
#include "engine/server/updates.h"

namespace zelk::sessions {
class OpenSession;
}

namespace zelk::server {

// The tool calls of one turn as the client shows them. Each is announced once, with its arguments, and ends
// once. Any thread may call.
class ClientCards {
public:
    ClientCards(Client& client, std::string session_id, std::string workspace,
                std::shared_ptr<const sessions::OpenSession> store)
        : client_(client),
          session_id_(std::move(session_id)),
          workspace_(std::move(workspace)),
          store_(std::move(store)) {}

    // `identity`: of a server's tool, where that is known; else the session may remember it.
    void announce(const ToolCall& call, std::string_view title,
                  const policy::McpIdentity* identity = nullptr);
    void take(const agent::ToolActivity& activity);
    void end(const std::string& call_id, CallStatus status, std::string_view text);
    void take(const agent::CommandOutput& output);
    // A subagent works for the call from now on; and what became of it, long after the call itself ended.
    void hand_on(std::string_view call_id);
    void report(std::string_view call_id, std::string_view how, std::string_view words);

private:
    struct Card {
        bool finished{}, agent_works{};
        std::string report;  // of a subagent that was faster than the call; it waits for its end
        std::string output;  // the end of what the call wrote so far, as the client has it
        int64_t second{};    // of the last updates with output, and their number
        int updates{};
    };
    void send(const std::string& update) { (void)client_.update(session_id_, update); }
    void finish(const agent::ToolActivity& activity);

    Client& client_;
    const std::string session_id_, workspace_;
    const std::shared_ptr<const sessions::OpenSession> store_;  // knows whose tools are called; may be null
    std::mutex mutex_;  // also around what is sent of a card: its updates keep their order
    std::map<std::string, Card, std::less<>> cards_;
};

// Looks things up for the agent: clients may leave such calls out.
bool is_internal_tool(std::string_view name);

// What a card shows of a call that ended: of a command what it printed, not the answer that the model gets.
// `printed` is what came while it ran.
std::string shown_output(std::string_view tool, const ToolResult& result, std::string_view printed = {});
CallStatus status_of(const ToolResult& result);
// The update that tells what became of a subagent's work, by the word of its report: "completed", "failed"…
std::string report_update(std::string_view call_id, std::string_view how, std::string_view words);

}  // namespace zelk::server
