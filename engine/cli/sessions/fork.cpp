/*
 * Copies a session into a new one and reports the new id, as text or as a JSON object. The
 * reference from the command line is resolved to a source id, the source's log is summarized and
 * its fork point looked up, and then the fork is made and its side files are copied. A source that
 * has no log in the current layout takes another path, through the conversion of old sessions.
 * Both paths fill the same Fork, from which either report is written.
 */
#include "engine/cli/sessions/fork.h"

#include <fmt/format.h>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/sessions/arguments.h"
#include "engine/cli/sessions/errors.h"
#include "engine/cli/sessions/recover.h"
#include "engine/cli/usage_error.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/legacy/convert.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/load/fork_points.h"
#include "engine/sessions/store/index.h"
#include "engine/workspace/capture/upkeep.h"

namespace zelk::cli {
namespace {

using sessions::SessionStore;

struct Fork {
    std::string id, workspace;
    uint64_t turns{};
    size_t agents{};
    // False doesn't make the fork fail: it becomes a warning in the text report and files_complete
    // in JSON.
    bool whole{};  // with all that its tools kept
};

// Of an earlier version's session, which stays as it is.
Result<Fork> fork_old_session(SessionStore& store, const std::string& source) {
    auto copied = sessions::recover_previous_layout_session(store, source, policy::are_stored_rules);
    // Renamed because session_command_error has a row for Corrupt but none for
    // InvalidSessionFormat, which it would trace as an unknown failure.
    if (!copied && copied.error() == "InvalidSessionFormat") return fail("Corrupt", copied.error().text);
    const auto copy = TRY(std::move(copied));
    // Workspace and agents are read back from the copy's log, so this can only come after the copy
    // has been made.
    const auto log = TRY(sessions::open_log(store, copy.id));
    const auto summary = TRY(sessions::summarize_log(log.file.get(), log.end));
    return Fork{.id = copy.id,
                .workspace = sessions::current_workspace(summary.origin, summary.state),
                .turns = copy.turns,
                .agents = summary.state.children.size(),
                .whole = copy.live_files_copied && copy.losses.empty()};
}

Result<Fork> fork_session(const std::string& source) {
    const auto store = SessionStore::of_home();
    const auto log = sessions::open_log(*store, source);
    // NotFound means only that there is no log in the current layout; if the old layout doesn't
    // have the session either, the error comes from there.
    if (!log && log.error() == "NotFound") return fork_old_session(*store, source);
    if (!log) return std::unexpected(log.error());
    const auto now = TRY(sessions::summarize_log(log->file.get(), log->end));
    // An agent's session has a parent and can't be forked by itself. The user is told that the
    // record was not found, since ChildSession is renamed to SessionNotFound.
    if (now.origin.parent) return fail("ChildSession");
    const auto there = sessions::preview_fork(*store, source, std::nullopt);
    // No point was asked for, so an invalid one means that the session has no finished turn to
    // copy; the new name gets its own sentence in report_open_failure.
    if (!there && there.error() == "InvalidForkPoint") return fail("NoFinishedTurn");
    if (!there) return std::unexpected(there.error());

    sessions::ForkRequest request{.source = source,
                                  .turn = {},
                                  .workspace = sessions::current_workspace(now.origin, now.state),
                                  .host = now.origin.host,
                                  .children = TRY(sessions::children_at(*store, source, std::nullopt))};
    std::string title;
    // The setting is stored as JSON text, so it is parsed before use. A title that can't be parsed
    // is left empty rather than stopping the fork.
    if (const auto& saved = now.state.setting(sessions::SessionSettingKey::title))
        if (auto text = json::Document::parse(*saved)) title = text->root().text();
    Fork fork{.id = TRY(sessions::fork_titled(store, request, std::move(title))),
              .workspace = request.workspace,
              .turns = there->state.ended_turns(),
              .agents = request.children.size()};
    // The files need the new id, so they follow the fork. From here on nothing returns an error:
    // the new session exists and its id must reach the user.
    fork.whole = sessions::copy_live_files(*store, source, fork.id);
    workspace::share_captures({{.id = fork.id, .source = source}}, Cancel::never());
    return fork;
}

std::string report(const std::string& source, const Fork& fork) {
    std::string text = fmt::format("[session fork] copied {} to {}\nhistory_turns: {}\n", printable(source),
                                   printable(fork.id), fork.turns);
    if (fork.agents) text += fmt::format("copied_agents: {}\n", fork.agents);
    if (!fork.whole) text += "warning: some side files could not be copied\n";
    return text + resume_hint(fork.id);
}

std::string report_json(const std::string& source, const Fork& fork) {
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("kind", "session_fork")
        .member("source_id", source)
        .member("fork_id", fork.id)
        .member("workspace_root", fork.workspace)
        .member("history_turns", fork.turns)
        .member("copied_agents", fork.agents)
        .member("files_complete", fork.whole)
        .end_object();
    return text + "\n";
}

}  // namespace

Result<int> run_session_fork(const Invocation& invocation) {
    const auto request =
        read_session_reference(invocation.command.flags, std::span(invocation.words).subspan(1));
    if (!request || request->session.empty() || request->tail)
        return report_usage_error(invocation, "InvalidSessionForkArgs");
    std::string source = request->session;
    // The lambda gives TRY a place to return to, so that failures in here are still reported
    // below. It changes source through the reference: once `last` is resolved, the report names
    // the real id.
    auto forked = [&]() -> Result<Fork> {
        if (state_folder().empty()) return fail("HomeNotSet");
        if (source == "last" && !request->is_id) {
            const std::string workspace = TRY(current_folder());
            source = TRY(sessions::latest_session(*SessionStore::of_home(), workspace));
        }
        return fork_session(source);
    }();
    if (!forked) return report_open_failure(source, forked.error(), request->json);
    TRY(write_out(request->json ? report_json(source, *forked) : report(source, *forked)));
    return 0;
}

}  // namespace zelk::cli
