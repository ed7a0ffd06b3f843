#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/agent/events.h"
#include "engine/agent/session.h"

namespace zelk::agent {

struct Moment;
struct RunningTurn;

// Who shows an agent, and is asked by it: one for each front end. A report can't fail a turn, only a question
// can. Questions come from the turn's thread or a tool's.
class TurnHost {
public:
    virtual ~TurnHost() = default;
    virtual void report(const SessionEvent&) {}  // any thread
    virtual void hear(const Moment&) {}          // all that the agent does (moments.h); any thread, and often
    // An error ends the turn, as when nobody is there to be asked: NonInteractivePermissionRequired.
    virtual Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest&, const Cancel&) {
        return {};
    }
    // Whether someone sees what the turn waits for (credits, a sign-in) and can help. Else it fails.
    virtual bool person_can_help() const { return false; }
    // Somebody signs in here for the turn that waits for it: the inbox hears what came of it.
    virtual bool signing_in() const { return false; }
    // One answer for each question; none when the person closed them.
    virtual Result<Texts> ask(const std::vector<tools::UserQuestion>&, const Cancel&) {
        return fail("NobodyToAsk");
    }
    // What an MCP server wants to know; `withdrawn` once it no longer does. McpInputRequired: there is no
    // other way than ask().
    virtual Result<extensions::ServerAnswer> ask_for_server(const extensions::ServerQuestion&,
                                                            const Cancel& /*withdrawn*/) {
        return fail("McpInputRequired");
    }
    // Who shows a subagent that this agent starts; null: nobody does.
    virtual std::shared_ptr<TurnHost> child_begins(const AgentSession&) { return nullptr; }
    // A subagent waits for its model, or no longer: whoever looks at this agent sees nothing else of that.
    virtual void child_waits(const std::string& /*name*/, const TurnState&) {}
    // A subagent's host: what it wants of the agent that started it.
    virtual Result<tools::ToolOutput> call_parent(const tools::SubagentRequest&, const RunningTurn&) {
        return fail("NotSupported");
    }
    // With what the person has said until now: the client may hand it on to agents that it starts for the
    // call.
    virtual Result<std::optional<ToolResult>> run_host_tool(const ToolCall&,
                                                            std::string_view /*persons_words*/,
                                                            const Cancel&) {
        return {};
    }
};
TurnEnd run_prompt(AgentSession&, const PromptBegun&, TurnHost&, const Cancel&);

}  // namespace zelk::agent
