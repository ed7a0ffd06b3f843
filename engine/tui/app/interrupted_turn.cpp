/*
 * Checks in a job, off the loop's thread, whether the first listed session that isn't live stopped
 * within a turn. The answer comes back on the loop's thread, which tells the shown agent.
 */
#include "engine/tui/app/interrupted_turn.h"

#include <string>

#include "engine/config/launch_options.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/log/summary.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"

namespace zelk::tui {
namespace {

Result<bool> was_interrupted(sessions::SessionStore& store, const std::string& workspace) {
    constexpr size_t kMostOpen = 20;  // in other windows
    const auto page = TRY(sessions::list_sessions_page(store, workspace, {}, kMostOpen));
    for (const sessions::CatalogEntry& entry : page.entries) {
        const auto probe = TRY(sessions::probe_live_session(store, entry.id));
        if (probe.live) continue;
        const sessions::StoredLog log = TRY(sessions::open_log(store, entry.id));
        const sessions::SessionState state = TRY(sessions::summarize_log(log.file.get(), log.end)).state;
        // An open turn has no end in the log: it broke off, unless it was being cancelled at the
        // time.
        if (state.open_turn) return !state.cancelling;
        const auto& last = state.last_interrupted;
        // A later turn makes an interruption old news: with turn 3 interrupted and turn 4 the last
        // one, the answer is false.
        return last && last->first == state.last_turn &&
               (last->second == sessions::InterruptReason::crash ||
                last->second == sessions::InterruptReason::closed);
    }
    return false;
}

}  // namespace

void look_for_interrupted_turn(Face& face) {
    if (face.launch.resume) return;
    (void)face.jobs.start("interrupted", [&face, workspace = face.workspace](const Cancel&) -> Jobs::Done {
        // An error, say from a log that can't be opened, counts as no interrupted turn, so nothing
        // is said.
        if (!was_interrupted(*sessions::SessionStore::of_home(), workspace).value_or(false)) return {};
        return [&face] {
            say(face.agents.shown(), Notice::Tone::note, "session", "Interrupted turn · /resume to continue");
        };
    });
}

}  // namespace zelk::tui
