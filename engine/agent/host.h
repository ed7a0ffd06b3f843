#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/agent/events.h"
#include "engine/config/context_limits.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/tool.h"

namespace zelk::agent {

enum class StepBoundary { model, cancelled, finalizing };
struct ModelRoute {  // on which a turn goes on
    ModelChoice model;
    std::optional<CredentialSource> credential;  // none: what the provider's requests usually take
};
struct SteeringDecision {
    // The last two answer a turn that waits for the person: ask the model again; the sign-in was closed.
    enum class Kind { none, continue_turn, handoff, interrupt, retry, sign_in_closed } kind{};
    std::vector<UserMessage> messages;
    std::optional<ModelRoute> route;  // with retry: another one, from now on
};
class TurnHost {  // questions: from the turn's thread or a tool's
public:
    virtual ~TurnHost() = default;
    virtual void report(const SessionEvent&) {}  // any thread
    virtual PermissionMode permission_mode(PermissionMode at_start) { return at_start; }
    virtual SteeringDecision next_input(StepBoundary, Deadline) { return {}; }  // waits for mail till then
    // An error ends the turn, as when nobody is there to be asked: NonInteractivePermissionRequired.
    virtual Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest&, const Cancel&) {
        return {};
    }
    // Whether someone sees what the turn waits for (credits, a sign-in) and can help. Else it fails.
    virtual bool person_can_help() const { return false; }
    // One answer for each question; none when the person closed them.
    virtual Result<Texts> ask(const std::vector<tools::UserQuestion>&, const Cancel&) {
        return fail("NobodyToAsk");
    }
    virtual Result<std::optional<ToolResult>> run_host_tool(const ToolCall&, const Cancel&) { return {}; }
};
struct AgentSession {  // what lasts from turn to turn
    std::string session_id, workspace_root, agent_name;
    std::optional<uint64_t> agent_id;  // a subagent's
    Surface surface{};
    ModelChoice model;
    std::shared_ptr<providers::Provider> provider;  // of that model; null: selected by each turn
    std::optional<CredentialSource> credential;     // pinned, with account_id
    std::string account_id;
    PermissionMode mode{};
    History history;
    unsigned crashes{};    // of the history's last turn, when it took its process with it
    std::string recovery;  // of that turn: what it was waiting for, as the store has it
    policy::Permissions permissions;
    Texts system_texts;                // the front end's own
    bool project_instructions = true;  // AGENTS.md and its like
    config::ContextLimits context_limits;
    uint64_t max_tool_result_bytes = 32768;
    std::vector<ToolDefinition> host_tools;
    std::string base_prompt;                   // in place of the built-in one
    std::optional<uint64_t> command_limit_ms;  // for each shell command
    uint64_t max_agent_steps{};                // 0: no limit
    int compact_percent = 65;                  // of the usable window, from where on it is compacted
    std::optional<uint64_t> retry_budget_ms;   // for one trouble with the model; none: no end
    std::shared_ptr<const std::vector<tools::Tool>> tools;  // built in, and from extensions
    std::shared_ptr<sessions::OpenSession> store;           // null: --no-save
    bool store_failed{};                                    // it takes no turn: the session goes on unsaved
    std::shared_ptr<extensions::HookRuntime> hooks;
    std::shared_ptr<struct ContextMemory> context;  // what the context keeps from turn to turn; begins empty

    sessions::OpenSession* saved_in() const { return store_failed ? nullptr : store.get(); }
};
TurnEnd run_prompt(AgentSession&, const PromptBegun&, TurnHost&, const Cancel&);

}  // namespace zelk::agent
