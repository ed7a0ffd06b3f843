#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/config/active_settings.h"
#include "engine/conversation/choices.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/policy/access.h"
#include "engine/providers/auth/session_login.h"
#include "engine/sessions/inbox.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/workshop.h"

namespace zelk::config {
struct AgentProfile;
}

namespace zelk::agent {

class CacheWarmer;
struct ContextMemory;
class Team;

struct AgentSetup {  // no turn changes it
    std::string session_id, workspace_root;
    std::string agent_name, parent_id;  // a subagent's; parent_id: of the session that started it
    Surface surface{};
    Texts system_texts;                                   // the front end's own
    std::string base_prompt;                              // in place of the built-in one
    std::shared_ptr<const config::AgentProfile> profile;  // null: the main one
    tools::ToolSet tools;                                 // built in, and the client's
    std::optional<uint64_t> command_limit_ms;             // for each shell command
    std::optional<uint64_t> retry_budget_ms;              // for one trouble with the model; none: no end
    std::string persons_words;  // another agent ordered its work: what the person had said until then
    bool answers_in_kind{};     // an answer in another writing than the prompt's is asked for again, once
};
struct Route {
    ModelChoice model;
    std::optional<CredentialSource> credential;     // pinned; none: what the provider's requests usually take
    std::shared_ptr<providers::Provider> provider;  // of that model; null: selected by each turn
    providers::SessionLogin login;                  // that its requests went out with
};
struct Dialogue {
    History history;
    bool on_disk{};                         // the history is there alone, until the next turn
    unsigned crashes{};                     // of its last turn, when it took its process with it
    std::string recovery;                   // of that turn: what it was waiting for, as the store has it
    std::shared_ptr<ContextMemory> memory;  // what the context keeps from turn to turn; begins empty

    bool begun() const { return on_disk || !history.empty(); }
};
struct AgentSession {  // what lasts from turn to turn
    AgentSetup setup;
    Route route;  // this and the dialogue: while a turn runs, its thread alone
    Dialogue dialogue;

    // Each guards itself, and is read as it is at each moment:
    std::shared_ptr<config::ActiveSettings> settings;  // never null, nor are the next two
    std::shared_ptr<policy::Access> access;
    std::shared_ptr<sessions::Inbox> inbox;
    std::shared_ptr<CacheWarmer> warmer;  // null: nothing is kept warm
    tools::Workshop workshop;
    std::shared_ptr<sessions::OpenSession> store;  // null: --no-save
    bool store_failed{};                           // it takes no turn: the session goes on unsaved
    std::shared_ptr<extensions::HookRuntime> hooks;
    std::shared_ptr<Team> team;  // null: it can have no subagents

    sessions::OpenSession* saved_in() const {
        return store_failed && !(store && store->kept_by_host()) ? nullptr : store.get();
    }
    // Where outputs and pictures can be put aside.
    sessions::OpenSession* files() const { return store && !store->kept_by_host() ? saved_in() : nullptr; }
};

}  // namespace zelk::agent
