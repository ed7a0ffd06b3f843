#pragma once
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/agent/events.h"
#include "engine/tools/tool.h"

namespace zelk::agent {

struct AgentSession;
class TurnHost;

// What people see of a turn's tool calls: a card for each, there as soon as the call shows in the streaming
// answer, and closed exactly once. Only the turn's own thread touches them.
class CallCards {
public:
    // `tools`: those of the step, as they are at each moment.
    CallCards(TurnHost& host, const AgentSession& session, const tools::ToolSet& tools)
        : host_(host), session_(session), tools_(tools) {}

    // The call stands in an answer, whole or in part: while it streams, without arguments yet.
    void announce(const ToolCall& call);
    // More of its arguments: the card says what the call is about as soon as they do.
    void add_arguments(std::string_view call_id, std::string_view piece);
    // `tool`: the one that runs, where the step didn't offer it.
    using Placement = policy::CommandAction::Placement;
    void start(const ToolCall& call, tools::ToolRef tool, Placement placement);

    // How it ended. `text` is a word or a sentence where there is one: "Denied", "Cancelled". A card that is
    // closed stays as it is.
    void close(const ToolCall& call, ToolActivity::Stage stage, std::string text,
               std::shared_ptr<const ToolResult> result);

    // The calls that are open will not run any more.
    void close_open(ToolActivity::Stage stage, std::string_view text);

    // The same, because the answer with them broke off.
    void close_interrupted();

    // An answer ended at the output limit: the cards of calls that it had announced and doesn't hold are
    // closed.
    void close_missing(std::span<const ToolCall> in_answer);

private:
    struct Card {
        std::string key, tool, target;  // target: what it goes on with (target.h)
        tools::ToolRef runs;
        Placement placement{};
        bool closed{}, described{};
        std::string arguments;  // until they say what it is about
    };
    Card* find(std::string_view key);
    Card* find(const ToolCall& call);
    void close_unrun(Card& card, std::string_view why);
    void report(const ToolCall& call, ToolActivity::Stage stage, std::string text,
                std::shared_ptr<const ToolResult> result);

    TurnHost& host_;
    const AgentSession& session_;
    const tools::ToolSet& tools_;
    std::vector<Card> cards_;
    std::map<std::string, size_t, std::less<>> places_;  // in there, by key
};

}  // namespace zelk::agent
