/*
 * Finds the saved sessions that a running process holds open and tells what they are doing.
 * live_sessions probes the entries of the full list, and read_log fills in state, model and
 * subagents of those that are held. From there read_agents goes down the tree, opening the log of
 * one agent after the other. A log that can't be read costs the details it would have given, not
 * the list.
 */
#include "engine/sessions/list/live.h"

#include <algorithm>
#include <tuple>

#include "base/trace/trace.h"
#include "engine/sessions/list/agents.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/records/documents.h"

namespace zelk::sessions {
namespace {

std::vector<LiveAgent> read_agents(SessionStore& store, const SessionState& state, const std::string& parent,
                                   size_t depth) {
    std::vector<LiveAgent> agents;
    for (const StoredAgent& one : stored_agents(state)) {
        if (one.closed) continue;
        // The reference holds until the next emplace_back. The recursion below fills a vector of
        // its own and so leaves this one alone.
        LiveAgent& agent =
            agents.emplace_back(LiveAgent{one.name, parent + "/" + one.name, one.id, one.working, {}});
        // An agent at the deepest level is still listed, but its log isn't opened. The session's
        // own agents are level 1.
        if (depth == kDeepestAgent) continue;
        auto log = open_log(store, one.id);
        auto summary =
            log ? summarize_log(log->file.get(), log->end) : std::unexpected(std::move(log).error());
        if (summary)
            agent.agents = read_agents(store, summary->state, agent.address, depth + 1);
        else
            trace("session", "whom {} has started isn't known: {}", agent.address, summary.error().name);
    }
    return agents;
}

void read_log(SessionStore& store, LiveSession& session) {
    auto log = open_log(store, session.entry.id);
    auto summary = log ? summarize_log(log->file.get(), log->end) : std::unexpected(std::move(log).error());
    if (!summary)
        return trace("session", "{} is open, its log unreadable: {}", session.entry.id, summary.error().name);
    const SessionState& state = summary->state;
    session.state = state.open_turn ? LiveSession::State::working : LiveSession::State::idle;
    if (const auto& prefs = state.setting(SessionSettingKey::prefs))
        if (auto choice = read_model_choice(*prefs)) session.model = std::move(choice->model);
    session.agents = read_agents(store, state, session.entry.id, 1);
}

}  // namespace

Result<std::vector<LiveSession>> live_sessions(SessionStore& store,
                                               const std::optional<std::string>& workspace) {
    std::vector<LiveSession> live;
    for (CatalogEntry& entry : TRY(list_all_sessions(store, workspace))) {
        // A session whose probe fails is left out, like one that nobody holds.
        const auto probe = probe_live_session(store, entry.id);
        if (probe && probe->live) read_log(store, live.emplace_back(std::move(entry), probe->pid));
    }
    // States sort in the order of the enum, so one working at 100 stands before one idle at 900;
    // the minus puts 900 before 500 where the states are equal.
    std::ranges::sort(live, [](const LiveSession& a, const LiveSession& b) {
        return std::tuple(a.state, -a.entry.updated_at_ms) < std::tuple(b.state, -b.entry.updated_at_ms);
    });
    return live;
}

}  // namespace zelk::sessions
