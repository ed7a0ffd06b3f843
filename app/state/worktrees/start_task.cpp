/*
 * Starts a task in a worktree of its own from a message in the composer. open_task_in_new_worktree
 * copies what it needs and has start make the worktree, engine and session in the background;
 * take_start then gets the App, sets up the thread and sends the message. Where a step fails,
 * give_up puts the message back and has the worktree removed if nothing would be lost. The roots
 * in first_turns join the sending to note_first_turn, which ends the begun work.
 */
#include "app/state/worktrees/start_task.h"

#include <sys/stat.h>

#include <optional>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/engine_events.h"
#include "app/state/open_session.h"
#include "app/state/prompt_content.h"
#include "app/state/thread_title.h"
#include "app/state/threads.h"
#include "app/state/worktrees/create.h"
#include "app/state/worktrees/worktrees.h"
#include "background/notes/secret_text.h"
#include "base/error_words.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

struct Start {
    std::string origin, folder;  // the new task in whose composer it was written
    Message message;
    std::vector<ConfigOption> choices;
};
// A worktree without a session means that it was made and a later step failed, so it has to be
// discarded. A session never comes without a worktree, which take_start relies on.
struct Started {
    std::optional<WorktreeRecord> worktree;
    Result<OpenedSession> session = fail("");
};

Started start(Backstage& backstage, const Start& from, const Cancel& stop) {
    Started made;
    const std::string& text = from.message.text;
    // Where the message looks like a secret, a fixed title stands in, so that its words don't
    // become the title.
    auto record = create_task_worktree(
        backstage.store, from.folder,
        background::looks_like_secret(text) ? "private task" : title_from_message(text), text, stop);
    if (!record) {
        made.session = std::unexpected(record.error());
        return made;
    }
    // Set before the engine starts, so that a failure from here on still tells take_start which
    // worktree to give up.
    made.worktree = *record;
    auto engine = backstage.engines.start(backstage.store, from.folder, backstage.events(), stop);
    made.session = engine ? open_session_like(from.choices, *std::move(engine), record->cwd, stop)
                          : std::unexpected(engine.error());
    return made;
}

// Unless something was written there: then it stays, and in the list.
void discard_if_clean(background::AppStore& store, const WorktreeRecord& record, const Cancel& stop) {
    // No loss is agreed to, so a worktree with something to lose comes back as a report and stays.
    const auto outcome = remove_worktree({.is_person = true, .cancel = stop}, record, std::nullopt);
    // After a stop the removal may have been cut short, so the records and the begun work stay as
    // they are.
    if (stop.requested()) return;
    const bool gone = outcome && std::holds_alternative<WorktreeRemoved>(*outcome);
    (void)change_worktrees(store, [&](WorktreeRecords& records, std::vector<BegunWork>& begun) {
        // The start is over either way, so its begun work goes. The record goes only with the
        // worktree.
        std::erase_if(begun, [&](const BegunWork& work) { return work.root == record.root; });
        if (gone) std::erase_if(records, [&](const auto& each) { return each.root == record.root; });
    });
}

void give_up(App& app, const Start& from, const std::optional<WorktreeRecord>& worktree, std::string why) {
    app.notice = std::move(why);
    put_prompt_in_folder(app, from.folder, from.message);
    if (!worktree) return;
    // The record is copied, as the caller's is gone by the time this runs. The store is only
    // referred to and has to outlive the run.
    app.backstage->run(
        [&store = app.backstage->store, record = *worktree](const Cancel& stop) {
            discard_if_clean(store, record, stop);
            return 0;
        },
        [](App& state, int) { read_worktrees(state); });
}

// The person looks at something else by now, or writes.
bool has_moved_on(const App& app, const Start& from) {
    const ThreadState* thread = current_thread(app);
    if (app.page_over.kind != Page::Kind::task || app.working_folder != from.folder) return true;
    if (!app.composer.text.empty() || !app.composer.attached_paths.empty()) return true;
    // No thread is open in the same folder and the composer is empty, so the person is still where
    // the message was sent from.
    if (app.current_thread_id.empty()) return false;
    // The thread of origin and a fresh one count as the same place, unless they are running.
    return !thread || thread->running || !(thread->id == from.origin || thread->fresh);
}

// A file of the project is the worktree's own from now on, where it has it.
void move_attachments(Message& message, const WorktreeRecord& worktree) {
    for (std::string& path : message.attached_paths) {
        // Images keep the path they were attached with.
        if (media_kind(path) == MediaKind::image || !is_inside(path, worktree.project)) continue;
        // With the project at /p and cwd at /w, /p/src/a.c becomes /w/src/a.c. A file that was
        // never committed isn't there and keeps its old path.
        std::string there = join_path(worktree.cwd, relative_to(worktree.project, path));
        struct stat status{};
        if (::stat(there.c_str(), &status) == 0) path = std::move(there);
    }
}

void take_start(App& app, Start from, Started made) {
    if (app.worktrees.starting > 0) --app.worktrees.starting;
    read_worktrees(app);
    if (!made.session) {
        const Error& error = made.session.error();
        return give_up(app, from, made.worktree, translated_notice(error));
    }
    // Asked before the thread is added and the message sent, while the app still shows what the
    // person chose.
    const bool stay = has_moved_on(app, from);
    const std::string id = made.session->id;
    ThreadState& thread = app.threads[id];
    thread.id = id;
    thread.folder = made.worktree->cwd;
    thread.config_options = std::move(made.session->options);
    thread.loaded = thread.fresh = true;
    bind_engine(app, thread, std::move(made.session->engine));
    // Must come before the sending: note_first_turn passes over a root that isn't in the set, and
    // the begun work would then not be ended.
    app.worktrees.first_turns.insert(made.worktree->root);
    Message message = from.message;
    move_attachments(message, *made.worktree);
    // Emptied so that a notice found after the sending is known to come from it. The old one
    // returns if the message went out without a new one.
    const std::string before = std::exchange(app.notice, {});
    if (send_message_to_thread(app, id, message, stay)) {
        if (app.notice.empty()) app.notice = before;
        return;
    }
    std::string why = app.notice.empty() ? translate("Could not send the message.") : app.notice;
    // Undoes the steps above, so that no thread or awaited turn is left for a worktree that may be
    // removed next.
    app.worktrees.first_turns.erase(made.worktree->root);
    close_thread(app, id);
    give_up(app, from, made.worktree, std::move(why));
}

}  // namespace

bool wants_new_worktree(const App& app) {
    const auto& probe = app.worktrees.probe;
    // A probe of another folder says nothing about this one. Without a fitting probe the worktree
    // is tried, and a failure then shows in take_start.
    const bool blocked = probe && probe->folder == app.working_folder && probe->block;
    return app.worktrees.for_new_tasks && !blocked;
}

void open_task_in_new_worktree(App& app, const ThreadState& origin, Message message) {
    // take_start counts it down again, whether the start worked or not.
    ++app.worktrees.starting;
    app.notice.clear();
    Start from{origin.id, origin.folder, std::move(message), origin.config_options};
    Backstage& backstage = *app.backstage;
    // Both functions hold their own copy of from, since the thread of origin may change or close
    // in the meantime.
    backstage.run([&backstage, from](const Cancel& stop) { return start(backstage, from, stop); },
                  [from](App& state, Started made) { take_start(state, from, std::move(made)); });
}

void note_first_turn(App& app, const ThreadState& thread) {
    const WorktreeRecord* record = find_worktree(app.worktrees.records, thread.folder);
    // erase gives 1 only for the first turn after a start, so later turns in the same worktree
    // stop here and end_work isn't called again.
    if (!record || app.worktrees.first_turns.erase(record->root) == 0) return;
    (void)end_work(app.backstage->store, record->root);
}

}  // namespace zelk::app
