/*
 * Reopens sessions a terminal had before, either beside the present one or, after an update, each
 * in its old place. Both functions only start the openings through open_agent(); a failure comes
 * back later through a callback, which therefore copies the ids it needs and says what went wrong
 * in a tab.
 */
#include "engine/tui/app/bring_back.h"

#include <algorithm>
#include <memory>

#include "base/error_words.h"
#include "base/text/display.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/control/host_note.h"

namespace zelk::tui {

void bring_back_others(Face& face, const sessions::SessionsBeside& beside) {
    if (!beside.host.empty()) face.kept<HostNote>().go_on(beside.host);
    for (const sessions::NotedSession& other : beside.others) {
        const auto is_it = [&](const Agents::Entry& agent) { return agent.tab->session_id() == other.id; };
        // A session that an agent already has is not opened a second time.
        if (std::ranges::any_of(face.agents.all(), is_it)) continue;
        auto failed = [&face, id = other.id](const Error& error) {
            if (error == "SessionNotFound") return;  // deleted meanwhile
            say(face.agents.shown(), Notice::Tone::error, "instances",
                "Couldn't bring back session " + printable(id) + " with this one: " + error_notice(error) +
                    ".");
        };
        open_agent(
            face,
            {.saved = saved_session(other.id), .behind = true, .profile = other.profile, .failed = failed});
    }
}

void bring_back_left(Face& face, const std::vector<LeftAgent>& left) {
    // The agent that shows takes the first place and the others are added behind it, so with three
    // left, two tabs are new. All places exist before the first opening starts, which keeps ids[i]
    // and left[i] in step.
    std::vector<AgentId> ids{face.agents.shown_id()};
    while (ids.size() < left.size()) ids.push_back(face.agents.add(std::make_unique<AgentTab>(face)));
    for (size_t i = 0; i < left.size(); ++i)
        if (left[i].shown) face.agents.show(ids[i]);
    for (size_t i = 0; i < left.size(); ++i) {
        const LeftAgent& agent = left[i];
        auto failed = [&face, id = ids[i], session = agent.session](const Error& error) {
            // The agent may have ended before the failure arrives; then there is no tab to tell
            // and nothing is said.
            if (AgentTab* tab = face.agents.find(id))
                say(*tab, Notice::Tone::error, "update",
                    "Couldn't go on with session " + printable(session) + ": " + error_notice(error) + ".");
        };
        // Set before the opening starts, so the draft is there to be typed on at once.
        if (!agent.draft.empty()) face.agents.find(ids[i])->prompt().set_text(agent.draft);
        open_agent(face, {.saved = agent.session.empty() ? std::nullopt
                                                         : std::optional(saved_session(agent.session)),
                          .replaces = ids[i],
                          .profile = agent.profile,
                          .left = &agent,
                          .failed = failed});
    }
}

}  // namespace zelk::tui
