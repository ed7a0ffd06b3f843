#pragma once
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "engine/agent/host.h"

namespace zelk::server {

// Stored turns as the updates that they brought when they ran. What only the agent was told stays out.
class Replay {
public:
    // Takes one update. Those with the same message id are pieces of one message.
    using Take = std::function<void(std::string update, std::string_view message_id)>;

    // `plain_client`: it puts the agent's words together, so that each text begins a paragraph.
    Replay(const agent::AgentSession& session, Take take, bool plain_client = false);

    void turn(const Turn& turn, bool broken_off);  // broken_off: it ended with its process
    // The next turn doesn't follow the last one: what it reports is of none of the works so far.
    void forget_works() { works_.clear(); }

private:
    void user(const UserContent& content);
    void agent(std::string_view text);
    void hear(std::string_view text);
    void end_work(const std::string& agent, std::string_view how, std::string_view words);
    void steering(const SteeringEntry& entry);
    void step(const ToolStep& step);
    void call(const ToolCall& written, const ToolResult* result);
    void send(std::string update, std::string_view message_id = {});

    const agent::AgentSession& session_;
    const Take take_;
    const bool plain_client_;
    bool after_words_ = false;  // of the agent's
    std::string remembered_;    // of servers' tools, by the session
    tools::ToolSet tools_;      // also those of servers that may be gone
    // By subagent: the calls that it has to report on, the oldest first.
    std::multimap<std::string, std::string> works_;
};

}  // namespace zelk::server
