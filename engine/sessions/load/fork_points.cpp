/*
 * Finds the places where a session can be forked and makes the fork. fork_points reads the prompts
 * out of the log, and children_at tells which subagents can come along from a chosen turn. Both
 * results can go into fork_before, which hands over to fork_titled to create the new session, name
 * it and close it again.
 */
#include "engine/sessions/load/fork_points.h"

#include "base/json/writer.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/sessions/records/child_json.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::sessions {

Result<std::vector<ForkPoint>> fork_points(SessionStore& store, std::string_view id) {
    const StoredLog log = TRY(open_log(store, id));
    const auto blobs = log.folder.folder("blobs");
    LogReader lines(log.file.get(), 0, log.end);
    std::vector<ForkPoint> points;
    TRY(rebuild_conversation(
        lines,
        [&](std::string_view digest) -> Result<std::string> {
            // A missing blobs folder matters just when an entry refers to a blob; a log without
            // such references is read without it.
            return blobs ? read_blob(*blobs, std::string(digest)) : fail("NotFound");
        },
        [&](StoredEntry entry) -> Result<void> {
            // The fork keeps what came before the prompt: the prompt of turn 3 gives 2, that of
            // turn 1 gives 0.
            if (auto* turn = std::get_if<Turn>(&entry.entry))
                points.push_back({std::move(turn->user), entry.turn - 1});
            return {};
        }));
    return points;
}

Result<std::vector<ForkChild>> children_at(SessionStore& store, std::string_view id,
                                           std::optional<uint64_t> last_turn) {
    const LogSummary there = TRY(preview_fork(store, id, last_turn));
    std::vector<ForkChild> open;
    for (const ChildState& child : there.state.children) {
        ChildFinish finish = read_child_finish(child.finish_json.value_or(std::string()));
        if (finish.closed || child.outcome == ChildOutcome::lost || !child.spawn_json) continue;
        if (!open_log(store, child.id)) continue;  // it was thrown away since
        finish.report = false;  // the fork begins after its parent heard of that, or never had to
        // A child with no outcome yet counts as interrupted in the fork. Its finish is written
        // anew, so that it carries the report flag cleared above.
        open.push_back({.id = child.id,
                        .work_id = child.work_id,
                        .outcome = child.outcome.value_or(ChildOutcome::interrupted),
                        .spawn_json = child.spawn_json,
                        .finish_json = child_finish_json(finish)});
    }
    return open;
}

Result<std::string> fork_titled(std::shared_ptr<SessionStore> store, const ForkRequest& request,
                                std::string title) {
    auto fork = TRY(fork_session(std::move(store), request));
    if (!title.empty()) {
        // A fork of "Fix the parser (fork)" keeps that name instead of getting the ending twice.
        // With an empty title no setting is written.
        if (!title.ends_with(" (fork)")) title += " (fork)";
        TRY(fork->append({SettingChanged{SessionSettingKey::title, json::quoted(title), {}}}));
    }
    const std::string made = fork->id();
    // The title has to be appended before this. If appending or closing fails, the caller gets the
    // error and no id, though the fork was already made.
    TRY(fork->close());
    return made;
}

Result<std::string> fork_before(std::shared_ptr<SessionStore> store, std::string_view id,
                                const ForkPoint& point, std::string workspace, std::string title,
                                std::vector<ForkChild> children) {
    return fork_titled(std::move(store),
                       {.source = std::string(id),
                        .turn = point.last_turn,
                        .workspace = std::move(workspace),
                        .host = SessionHost::app,
                        .children = std::move(children)},
                       std::move(title));
}

}  // namespace zelk::sessions
