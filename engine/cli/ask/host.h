#pragma once
#include <mutex>

#include "engine/agent/host.h"
#include "engine/cli/ask/output.h"
#include "engine/cli/ask/subagent_usage.h"
#include "engine/cli/ask/tool_calls.h"

namespace zelk::cli {

// The host of the turns of a run without a terminal face. A person is asked only where one can answer.
class AskHost : public agent::TurnHost {
public:
    AskHost(AskOutput& output, const agent::AgentSession& session, bool can_ask)
        : calls(output, session.setup.tools), output_(output), session_(session), can_ask_(can_ask) {}

    void report(const agent::SessionEvent& event) override;
    void hear(const agent::Moment& moment) override;
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override;
    Result<Texts> ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) override;
    void child_waits(const std::string& name, const agent::TurnState& state) override;
    std::shared_ptr<agent::TurnHost> child_begins(const agent::AgentSession& subagent) override {
        return subagents.listen(subagent);
    }

    std::function<void()> answered;  // called when the model begins to answer, on the turn's thread
    ToolCalls calls;
    SubagentUsages subagents;
    std::string prompt;  // as hooks have left it
    // What the events told of the run, for its result.
    std::string served_model, provider;
    CredentialSource credential{};
    std::optional<agent::TurnState> recovery;
    agent::TurnEnd end;   // of the last turn
    std::string blocked;  // why an action that needed a person ended the run, in a sentence

private:
    void take(const agent::SessionText& text);
    void take(const agent::TurnState& state);
    void take(const agent::CommandOutput& output);
    void tell_blocked(const policy::ApprovalRequest& request, std::string_view title);

    AskOutput& output_;
    const agent::AgentSession& session_;
    const bool can_ask_;
    std::mutex asking_;       // one question at a time
    std::mutex mutex_;        // of the members above
    Texts waiting_children_;  // subagents whose model doesn't answer
    std::string unfinished_;  // start of a character at the end of a command's output
};

}  // namespace zelk::cli
