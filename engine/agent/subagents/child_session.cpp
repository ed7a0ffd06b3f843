/*
 * Builds the session for a subagent's next turn, new or read back from disk, out of what the
 * parent shares and what the child's setup adds. TeamHome copies the parent's session once,
 * without the parts that serve the parent's own calls. The child's store is opened first, because
 * history, model and instructions of a saved child come from it; then the inbox is made on that
 * store, and the setup is filled in before tools and hooks are chosen, which read it. Model and
 * instructions share one saved setting, so who writes one has to carry the other along.
 */
#include "engine/agent/subagents/child_session.h"

#include <algorithm>

#include "base/json/json.h"
#include "engine/agent/hook_events.h"
#include "engine/agent/in_profile.h"
#include "engine/agent/subagents/words.h"
#include "engine/agent/warming/cache_warmer.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/records/documents.h"
#include "engine/tools/command_calls.h"
#include "engine/tools/mcp/command_bridge.h"

namespace zelk::agent {
namespace {

using sessions::SessionSettingKey;

// Replaces the whole prefs value. Empty instructions are written as none, and a failure to make
// the JSON or to store it goes back to the caller.
Result<void> save_choice(sessions::OpenSession& store, const ModelChoice& model,
                         const std::string& instructions) {
    const std::string json = TRY(sessions::model_choice_json(
        model, instructions.empty() ? std::nullopt : std::optional(instructions)));
    return store.set(SessionSettingKey::prefs, json);
}

// A setting that is missing or doesn't parse gives empty text and no error, so callers can't tell
// that from a child without instructions.
std::string instructions_in(sessions::OpenSession& store) {
    auto prefs = store.get(SessionSettingKey::prefs);
    auto document = prefs ? json::Document::parse(std::move(*prefs)) : fail("NotFound");
    return document ? std::string((*document)["instructions"].text()) : std::string();
}

// Its own commands and calls; all else is shared.
void add_tools(AgentSession& session, const TeamHome& home) {
    const ProfileRef& profile = session.setup.profile;
    session.workshop = tools::make_workshop(home.settings, home.workshop);
    // A child whose session isn't saved gets no terminals.
    session.workshop.terminals = session.store != nullptr;
    session.workshop.slash_commands = home.workshop.slash_commands;
    if (profile) narrow_servers(session.workshop, *profile);
    session.workshop.calls = std::make_shared<tools::CommandCalls>(session.access);
    session.workshop.bridge = std::make_shared<tools::CommandBridge>(
        session.workshop.calls, session.workshop.servers, session.workshop.slash_commands);
    // Those of its parent's client it has through that one.
    const tools::ToolSet& parents = home.setup.tools;
    // Host tools are taken from the parent as they are; of the others, those stay that the child's
    // own workshop has under the same name, in its own version. If the parent has A, B and the
    // host tool H, and the workshop makes B and C, the child gets its own B and the parent's H.
    auto own = std::make_shared<std::vector<tools::Tool>>();
    const tools::ToolSet built_in = tools::built_in_tools(session.workshop);
    for (const tools::Tool& tool : *parents) {
        const tools::ToolRef its = tools::find_tool(built_in, tool.definition.name);
        if (tool.group == tools::Tool::Group::host || its)
            own->push_back(tool.group == tools::Tool::Group::host ? tool : *its);
    }
    session.setup.tools = std::move(own);
    // The bridge is given the list before the profile narrows it, so swapping these two steps
    // would change what it gets.
    session.workshop.bridge->set_own_tools(session.setup.tools);
    if (profile)
        session.setup.tools = tools_in_profile(session.setup.tools, *profile, home.settings->now()->settings);
}

}  // namespace

// A parent that isn't saved, or whose host keeps its log, gives a null store, and then its
// children aren't saved either. The resets in the body touch this copy alone.
TeamHome::TeamHome(const AgentSession& parent)
    : setup(parent.setup),
      settings(parent.settings),
      access(parent.access),
      inbox(parent.inbox),
      store(parent.saved_in() && !parent.saved_in()->kept_by_host() ? parent.store : nullptr),
      workshop(parent.workshop) {
    workshop.jobs.reset();
    workshop.calls.reset();
    workshop.bridge.reset();
}

// Reads the instructions back first, since writing the model alone would drop them.
Result<void> keep_model(sessions::OpenSession& store, const ModelChoice& model) {
    return save_choice(store, model, instructions_in(store));
}

// Starts from the parent's texts and not from the child's former ones, so calling it again with
// other instructions doesn't pile them up.
Texts child_texts(const TeamHome& home, const std::string& name, const std::string& instructions) {
    Texts texts = home.setup.system_texts;
    texts.push_back(role_text(name, "main"));
    if (!instructions.empty()) texts.push_back(instructions_text(instructions));
    return texts;
}

Result<AgentSession> open_child_session(const TeamHome& home, const ChildSetup& child) {
    AgentSession session;
    session.settings = home.settings;
    session.route = child.route;
    std::string instructions = child.instructions;
    std::vector<UserContent> undelivered;
    if (home.store) {
        using Kind = sessions::SessionSelector::Kind;
        session.store = TRY(sessions::OpenSession::create_or_open(
            {.kind = child.id.empty() ? Kind::create : Kind::by_id,
             .id = child.id,
             .workspace = child.id.empty() ? home.setup.workspace_root : std::string(),
             .parent = home.store->id(),
             .host = Surface::subagent}));
        if (!child.id.empty()) {
            sessions::LoadedSession loaded = TRY(session.store->load());
            session.dialogue.history = std::move(loaded.history);
            session.dialogue.crashes = loaded.crashes;
            // The saved model wins over that of the route passed in; the rest of the route stays
            // as given.
            if (loaded.model_choice) session.route.model = *loaded.model_choice;
            undelivered = std::move(loaded.open_inputs);
            if (instructions.empty()) instructions = instructions_in(*session.store);
        }
        // The first record of a new one makes its folder.
        if (child.id.empty() || !child.instructions.empty())
            TRY(save_choice(*session.store, session.route.model, instructions));
    }
    session.access = std::make_shared<policy::Access>(home.access, child.mode);
    session.inbox = std::make_shared<sessions::Inbox>(session.store);
    session.warmer = std::make_shared<CacheWarmer>();
    // What it was sent before its process died, and never read.
    for (UserContent& content : undelivered) {
        // Posted as the parent's mail, it is found by Team::wake(), which makes new work of it,
        // and can be taken back by Team::stop_turn().
        content.by = UserContent::By::parent;
        sessions::Mail mail{.from = SteeringSource::parent_agent, .skills = {}, .ref = {}};
        mail.content = std::move(content);
        TRY(session.inbox->post(std::move(mail)));
    }
    session.setup = home.setup;
    // Without a store the id stays empty here, and Team::wake() makes one up.
    session.setup.session_id = session.store ? session.store->id() : std::string();
    session.setup.agent_name = child.name;
    session.setup.parent_id = home.setup.session_id;
    session.setup.surface = Surface::subagent;
    session.setup.profile = child.profile;
    session.setup.system_texts = child_texts(home, child.name, instructions);
    // Needs the store, the access and the profile in place; the hooks come last and get the
    // finished session.
    add_tools(session, home);
    session.hooks = hooks_of(session, home.workshop.hooks);
    return session;
}

}  // namespace zelk::agent
