#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/agent/host.h"

namespace zelk::agent {

// One prompt's turn while it runs: what its steps share. It lives on the turn's own thread; a tool that runs
// beside others gets what it needs handed over and touches none of this.
struct RunningTurn {
    AgentSession& session;
    TurnHost& host;
    const Cancel& cancel;

    std::shared_ptr<providers::Provider> provider;
    providers::ResolvedCredential credential;
    providers::ModelInfo model;

    // What the model reads, in this order. The turn's own messages begin with those that go ahead of the
    // prompt.
    std::vector<SystemMessage> system;
    std::vector<ModelMessage> earlier;  // the history, replayed
    std::vector<ModelMessage> messages;
    std::vector<ModelMessage>
        queued;  // joins `messages` at the head of the next step: hook context, new rules

    UserContent prompt;
    size_t prompt_at{};                   // its place in `messages`
    std::optional<Effort> effort;         // in force for this turn
    std::vector<ToolDefinition> offered;  // this step's tools, in order

    conversation::Turn record;  // as stored so far; kept up by record_step
    TurnSummary summary;
    UsageRecord usage;
    uint64_t number{};  // the turn's, in the store
    uint64_t steps{};   // counted so far
    std::string final_text;
    std::optional<Error> save_error;

    // Waits and questions of the turn end with it; so does what it started.
    PermissionMode mode() const { return host.permission_mode(session.mode); }
};

// What a part of a step says about the rest of the turn. Errors travel as Result.
struct Ending {
    TurnEnd::Outcome outcome{};
    std::string finish_reason;  // "assistant", "interrupted", "step_limit"…
    std::string notice;         // shown to the user, where there is one
};

}  // namespace zelk::agent
