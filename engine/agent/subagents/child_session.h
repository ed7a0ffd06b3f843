#pragma once
#include <memory>
#include <string>

#include "engine/agent/session.h"

namespace zelk::agent {

// What subagents have of the agent that starts them. It holds as long as their parent's session.
struct TeamHome {
    explicit TeamHome(const AgentSession& parent);

    AgentSetup setup;  // the parent's
    std::shared_ptr<config::ActiveSettings> settings;
    std::shared_ptr<policy::Access> access;
    std::shared_ptr<sessions::Inbox> inbox;
    std::shared_ptr<sessions::OpenSession> store;  // null: nobody's conversation is saved
    tools::Workshop workshop;                      // but for what is the parent's own
};

// Who a subagent is, and how it works.
struct ChildSetup {
    std::string id;  // of its session; empty: a new one
    std::string name;
    std::string instructions;  // empty: those that it has
    Route route;               // of a saved one: nothing, it has its own
    PermissionMode mode{};
    std::shared_ptr<const config::AgentProfile> profile;  // null: the main one
};
// A session for its next turn. A new one is on disk when this returns, if its parent is. The errors of
// opening and of the store.
Result<AgentSession> open_child_session(const TeamHome& home, const ChildSetup& child);
Result<void> keep_model(sessions::OpenSession& store, const ModelChoice& model);  // for its next turns
// What it is told besides what all agents are.
Texts child_texts(const TeamHome& home, const std::string& name, const std::string& instructions);

}  // namespace zelk::agent
