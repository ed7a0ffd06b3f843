/*
 * Replaces, resumes, forks, compacts or quits the conversation that shows. New and cleared
 * sessions go straight to open_agent with the shown agent's id as the one to replace. Resuming
 * goes through open_session_menu, whose choice ends in an open tab, a restart in another folder or
 * a saved session loaded here. The resume and compact commands answer with a notice while a
 * response runs.
 */
#include "engine/tui/commands/session_commands.h"

#include <memory>
#include <utility>

#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/fork_agent.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/menus/session_picker.h"

namespace zelk::tui {

using Tone = Notice::Tone;

void run_new(Face& face, std::string_view) { open_agent(face, {.replaces = face.agents.shown_id()}); }
void run_clear(Face& face, std::string_view) {
    open_agent(face, {.replaces = face.agents.shown_id(), .keeps_commands = true});
}

void open_session_menu(Face& face, std::string wanted, bool everywhere) {
    auto open_chosen = [&face](const SessionMenu::Choice& choice, SessionPicker::Failed failed) {
        // A session that is open in a tab already is shown there, before any other case, so it
        // isn't opened twice.
        for (const Agents::Entry& entry : face.agents.all())
            if (entry.tab->session_id() == choice.id) return show_agent(face, entry.id);
        // A choice with a folder takes a restart there. With more than one agent open the picker
        // gets a failure instead, since the others would stop.
        if (!choice.folder.empty() && face.agents.all().size() > 1)
            return failed(
                {"OtherAgents",
                 "A restart would stop the other agents. Close them, or run zelk --resume " + choice.id});
        if (!choice.folder.empty()) return start_again(face, choice.folder, choice.id);
        open_agent(face, {.saved = saved_session(choice.id),
                          .replaces = face.agents.shown_id(),
                          .chosen = true,
                          .failed = std::move(failed)});
    };
    auto picker = std::make_unique<SessionPicker>(face.loop, face.workspace, face.agents.shown().session_id(),
                                                  open_chosen, std::move(wanted));
    // This has to come before the picker is handed over, as the move leaves `picker` null.
    if (everywhere) picker->look_everywhere();
    face.layers.open(std::move(picker));
}

void open_named_session(Face& face, std::string id) {
    AgentTab& tab = face.agents.shown();
    auto open = [&face, id] {
        open_agent(face, {.saved = saved_session(id), .replaces = face.agents.shown_id()});
    };
    // The job looks up the folder and captures copies of the id and of the workspace. Only the
    // function that it returns opens the session or the menu.
    auto started = tab.opening().start("where", [&face, id, open, here = face.workspace](const Cancel&) {
        const bool elsewhere =
            sessions::works_elsewhere(*sessions::SessionStore::of_home(), id, here).has_value();
        return Jobs::Done([&face, id, open, elsewhere] {
            if (!elsewhere) return open();
            open_session_menu(face, id);
        });
    });
    // If the job doesn't start, the session is opened without the look at its folder.
    if (!started) open();
}

namespace {

void resume(Face& face, bool everywhere) {
    AgentTab& tab = face.agents.shown();
    if (tab.running())
        return say(tab, Tone::info, "session", "resume is unavailable until the response finishes");
    open_session_menu(face, {}, everywhere);
}

}  // namespace

void run_resume(Face& face, std::string_view) { resume(face, false); }

void look_at_all_sessions(Face& face) {
    AgentTab& tab = face.agents.shown();
    // Draft and queued prompts are checked here; resume itself only checks for a running response.
    if (!tab.prompt().composer().empty() || !tab.queue().texts().empty())
        return say(tab, Tone::info, "session", "submit or clear the draft before switching sessions");
    resume(face, true);
}

void run_fork(Face& face, std::string_view) { fork_agent(face, face.agents.shown_id()); }

void run_compact(Face& face, std::string_view) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    if (tab->running() || !tab->queue().texts().empty())
        return say(*tab, Tone::info, "context",
                   "Wait for the active work to finish before compacting context.");
    tab->compact();
}

void run_quit(Face& face, std::string_view) { face.exit.emplace(); }

}  // namespace zelk::tui
