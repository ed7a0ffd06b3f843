/*
 * Builds, stops and closes one open session, and answers from its agent what the client is told of
 * it. The worker holds the agent; `agent()` hands out its present state, which the queries here
 * read. Ending goes in one order: prompt, hooks, team, store.
 */
#include "engine/server/session.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "base/trace/trace.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/server/prompt.h"
#include "engine/server/updates.h"
#include "engine/sessions/load/history.h"
#include "engine/tools/shell/jobs.h"

namespace zelk::server {
namespace {

constexpr int64_t kHooksMs = 1500;  // that the client waits for them

}  // namespace

// Members are built in the order the struct declares them: `host` reads `agent` before `worker`
// moves it away, and `id_` comes after both.
ActiveSession::ActiveSession(Client& client, const ClientAbilities& abilities,
                             const OtherModels& other_models, agent::AgentSession agent)
    : host(client, abilities, agent),
      worker(std::move(agent), host),
      others(other_models),
      id_(worker.session()->setup.session_id) {
    worker.rest();
}

ActiveSession::~ActiveSession() {
    closing.request();
    // The prompt ends first, so that the state read below is the one it left and no turn runs
    // beside the end hooks.
    stop();
    const auto session = agent();
    agent::end_hooks(*session, ends_by_exit ? "exit" : "other",
                     ends_by_exit ? agent::hooks_end_by() : Deadline::in_ms(kHooksMs));
    if (const auto team = session->team) team->end();
    const auto store = agent()->store;
    if (!store || !store->saved()) return;  // who has it may go on with it
    if (auto closed = store->close(); !closed) trace("acp", "not closed: {}", closed.error().name);
}

providers::ModelInfo ActiveSession::model_info(std::string_view model) const {
    const auto listed = std::ranges::find(models, model, &providers::ModelInfo::id);
    return listed != models.end() ? *listed : agent()->route.provider->model_info(model);
}

bool ActiveSession::busy() const { return prompt && !prompt->answered(); }

void ActiveSession::stop() {
    if (!prompt) return;
    if (!prompt->answered()) prompt->cancel();
    prompt.reset();
}

bool ActiveSession::runs_commands() const {
    const auto jobs = agent()->workshop.jobs;
    return jobs && !jobs->running().empty();
}

std::string ActiveSession::info() const {
    const auto now = agent();
    std::string title;
    if (now->store)
        if (auto json = now->store->get(sessions::SessionSettingKey::title))
            if (auto stored = json::Document::parse(std::move(*json))) title = stored->root().text();
    // Also taken where the stored title can't be read or is empty.
    if (title.empty()) title = sessions::title_from(now->dialogue.history).title;
    // Stays 0 with an empty history, or where the last entry is no turn with a summary; then the
    // present time is told.
    int64_t updated = 0;
    if (!now->dialogue.history.empty())
        if (auto* turn = std::get_if<Turn>(now->dialogue.history.back().get());
            turn && turn->execution.turn_summary)
            updated = turn->execution.turn_summary->completed_at_ms;
    return session_info(title, updated > 0 ? updated : wall_ms());
}

}  // namespace zelk::server
