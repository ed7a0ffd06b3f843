/*
 * Brings the tabs below each leading agent in line with the members of its team. follow_teams()
 * picks the teams with a new version, and follow() then removes the tabs of members that are gone
 * and opens tabs for those that have none. A member that isn't working gets its saved conversation
 * loaded by a job.
 */
#include "engine/tui/app/team_tabs.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "base/contains.h"
#include "engine/agent/subagents/last_words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"

namespace zelk::tui {
namespace {

// One that an earlier process started has a conversation to show.
void load(AgentTab& tab) {
    (void)tab.jobs().start("subagent", [&tab, id = tab.session_id()](const Cancel&) -> Jobs::Done {
        return [&tab, saved = agent::read_saved(id)] {
            // The subagent may have started to run while its conversation was read; the saved one
            // is then dropped so as not to cover the live one.
            if (!tab.running()) tab.show(saved);
        };
    });
}

void follow(Face& face, AgentId parent, agent::Team& team) {
    const std::vector<agent::Team::Member> members = team.members();
    // Gathered first and forgotten after the loop, so the list of agents isn't changed while it is
    // walked.
    std::vector<AgentId> gone;
    std::vector<std::string> there;
    for (const Agents::Entry& entry : face.agents.all()) {
        const auto& child = entry.tab->child();
        if (entry.parent != parent || !child) continue;
        there.push_back(child->id);
        if (!contains(members, child->id, &agent::Team::Member::id)) gone.push_back(entry.id);
    }
    for (AgentId id : gone) forget_agent(face, id);
    for (const agent::Team::Member& member : members) {
        if (contains(there, member.id)) continue;
        AgentTab& leader = *face.agents.find(parent);
        auto view = leader.view_of(member.id);
        // The team and the new tab get the same view: what the team reports there is what the tab
        // reads.
        team.show(member.id, view);
        auto tab = std::make_unique<AgentTab>(face);
        AgentTab& added = *tab;
        added.open({member.id, member.name, member.purpose, leader.team(), std::move(view)}, leader, member);
        face.agents.add(std::move(tab), parent);
        if (member.state != agent::MemberState::working) load(added);
    }
}

}  // namespace

void follow_teams(Face& face) {
    // follow() adds and removes agents, so the teams are picked out beforehand. The copied
    // shared_ptr keeps a team alive meanwhile.
    std::vector<std::pair<AgentId, std::shared_ptr<agent::Team>>> changed;
    for (const Agents::Entry& entry : face.agents.all())
        if (entry.tab->is_open() && !entry.tab->child())
            if (const auto& team = entry.tab->team(); team && entry.tab->is_new(team->version()))
                changed.emplace_back(entry.id, team);
    for (const auto& [id, team] : changed) follow(face, id, *team);
}

}  // namespace zelk::tui
