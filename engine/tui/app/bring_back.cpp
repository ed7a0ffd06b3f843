#include "engine/tui/app/bring_back.h"

#include <algorithm>
#include <memory>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/display.h"
#include "engine/sessions/list/hosts.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/open_agent.h"

namespace zelk::tui {
namespace {

std::string reason(const Error& error) {
    if (error == "SessionBusy") return "another zelk is using that session; close it there and try again";
    return error.text.empty() ? error_notice(error.name) : error.text;
}

}  // namespace

void bring_back_others(Face& face, const std::string& session) {
    (void)face.jobs.start("hosts", [&face, session](const Cancel&) -> Jobs::Done {
        const auto beside = sessions::take_sessions_beside(state_folder() + "/hosts", session);
        if (beside.others.empty()) return {};
        return [&face, others = beside.others] {
            for (const sessions::NotedSession& other : others) {
                const auto is_it = [&](const Agents::Entry& agent) {
                    return agent.tab->session_id() == other.id;
                };
                if (std::ranges::any_of(face.agents.all(), is_it)) continue;
                auto failed = [&face, id = other.id](const Error& error) {
                    if (error == "SessionNotFound") return;  // deleted meanwhile
                    say(face.agents.shown(), Notice::Tone::error, "instances",
                        "Couldn't bring back session " + printable(id) + " with this one: " + reason(error) +
                            ".");
                };
                open_agent(face, {.saved = saved_session(other.id),
                                  .behind = true,
                                  .profile = other.profile,
                                  .failed = failed});
            }
        };
    });
}

}  // namespace zelk::tui
