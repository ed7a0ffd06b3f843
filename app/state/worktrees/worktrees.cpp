/*
 * Keeps the window's view of worktrees in step with the store and with git. Merging, removing and
 * checking share one path: a job in the background talks to git and the store, and its second
 * function, which gets the window's state, reads the records again and sets a notice or status. A
 * progress notice doubles as the lock of its worktree, because it makes the worktree busy until
 * the outcome is there. Before git changes anything, a merge or removal is entered in the store as
 * begun, so that a later sweep can settle it if this window dies.
 */
#include "app/state/worktrees/worktrees.h"

#include <algorithm>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/engine_events.h"
#include "app/state/folder_state.h"
#include "app/state/project_list.h"
#include "app/state/projects.h"
#include "app/state/submit.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "app/state/worktrees/merge.h"
#include "app/state/worktrees/start_task.h"
#include "app/state/worktrees/sweep.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/shell_quote.h"
#include "engine/sessions/working_folders.h"

namespace zelk::app {
namespace {

using Kind = WorktreeNotice::Kind;

// Replaces what was said before, so a worktree never has two notices.
void say(App& app, const std::string& root, WorktreeNotice notice) {
    app.worktrees.notices.insert_or_assign(root, std::move(notice));
}

void fail_with(App& app, const std::string& root, const Error& error) {
    // Someone stopped the job, which is no failure to report. A progress notice must be gone
    // before this is called, or it would stay.
    if (error == "Cancelled") return;
    say(app, root,
        {.kind = Kind::failure, .text = error.text.empty() ? std::string(error.name) : error.text});
}

bool is_in_progress(const App& app, const std::string& root) {
    const auto notice = app.worktrees.notices.find(root);
    return notice != app.worktrees.notices.end() && notice->second.kind == Kind::progress;
}

// One flag of one worktree, with the end of what had begun there.
Result<void> mark(background::AppStore& store, const std::string& root, bool WorktreeRecord::* flag,
                  bool value) {
    // The flag and the end of the begun work are saved in one change, so no sweep finds the one
    // without the other.
    return change_worktrees(store, [&](WorktreeRecords& records, std::vector<BegunWork>& begun) {
        std::erase_if(begun, [&](const BegunWork& work) { return work.root == root; });
        for (WorktreeRecord& record : records)
            if (record.root == root) record.*flag = value;
    });
}

// The branch that the task works for may have been renamed, or merged itself and deleted: then it works for
// the one that the project is on.
WorktreeRecord with_living_base(background::AppStore& store, const GitCaller& caller, WorktreeRecord record) {
    const auto stands = ref_exists(caller, record.repo, "refs/heads/" + record.base);
    // Only a certain "no" leads to another base. If git can't tell, or the project is on no
    // branch, the record stays as it is.
    const std::string current = stands && !*stands ? current_branch(caller, record.repo) : "";
    if (current.empty()) return record;
    record.base = current;
    (void)change_worktrees(store, [&](WorktreeRecords& records, std::vector<BegunWork>&) {
        // This changes the store but not the window's list, which the caller has to read again.
        // With `main` renamed to `trunk`, the record in the list names `trunk` only after that.
        for (WorktreeRecord& each : records)
            if (each.root == record.root) each.base = current;
    });
    return record;
}

void show_merge(App& app, const WorktreeRecord& record, Result<MergeOutcome> outcome) {
    read_worktrees(app);
    // The status was counted before the merge; the check below brings a new one.
    app.worktrees.status.erase(record.root);
    if (!outcome) {
        fail_with(app, record.root, outcome.error());
    } else {
        const auto base = std::pair<std::string_view, std::string_view>("base", record.base);
        switch (outcome->kind) {
            case MergeOutcome::Kind::merged:
                say(app, record.root,
                    {.kind = Kind::success, .text = translate("Merged into {base}.", {base})});
                break;
            case MergeOutcome::Kind::already_merged:
                say(app, record.root,
                    {.kind = Kind::success,
                     .text = translate("{base} already has everything from this task.", {base})});
                break;
            case MergeOutcome::Kind::conflicts:
                // Nothing was merged in this case or the next, and the files let the person decide
                // what to do.
                say(app, record.root, {.kind = Kind::conflicts, .files = std::move(outcome->files)});
                break;
            case MergeOutcome::Kind::main_folder_dirty:
                say(app, record.root, {.kind = Kind::main_folder_dirty, .files = std::move(outcome->files)});
        }
    }
    // Fills the status alone, so the notice set above stays unless the check itself fails.
    start_worktree_check(app, record, false);
    refresh_folder(app);
}

// Their engines are gone, or work in a folder that is.
void open_anew(App& app, const std::vector<std::string>& threads) {
    // Copied, because closing threads may change which one is current.
    const std::string current = app.current_thread_id;
    for (const std::string& id : threads) close_thread(app, id);
    // Only the thread in view is opened again at once, and only if the sidebar still has it.
    if (!contains(threads, current) || !find_sidebar_thread(app, current)) return;
    const Page over = app.page_over;
    // The selection here isn't the person's own, so the flag is set for its duration, and whatever
    // page lay over the conversation is put back after it.
    const bool was_navigating = std::exchange(app.backstage->navigating, true);
    select_thread(app, std::string_view(current));
    app.backstage->navigating = was_navigating;
    app.page_over = over;
}

std::vector<std::string> threads_in_worktree(const App& app, const std::string& root) {
    std::vector<std::string> threads;
    // Ids are collected instead of threads, since callers go on to close them, which would disturb
    // a walk through the map.
    for (const auto& [id, thread] : app.threads)
        if (const auto* record = find_live_worktree(app.worktrees.records, thread.folder);
            record && record->root == root)
            threads.push_back(id);
    return threads;
}

void show_removal(App& app, const WorktreeRecord& record, std::vector<std::string> threads,
                  Result<RemoveOutcome> outcome) {
    read_worktrees(app);
    if (!outcome) {
        fail_with(app, record.root, outcome.error());
    } else if (auto* report = std::get_if<RemovalReport>(&*outcome)) {
        // Something differs from what was confirmed, so the person is asked again, now with the
        // newer report.
        say(app, record.root, {.kind = Kind::confirm_removal, .report = std::move(*report)});
        // Mostly it was told before anything ended.
        std::erase_if(threads, [&](const std::string& id) {
            // A thread that still has its engine was never disturbed and can stay open. If the
            // engines had already been shut down when the report came, their threads are opened
            // anew.
            const auto thread = app.threads.find(id);
            return thread != app.threads.end() && has_engine(thread->second);
        });
    } else {
        // There is no worktree left for the status to describe.
        app.worktrees.status.erase(record.root);
    }
    open_anew(app, threads);
}

}  // namespace

void read_worktrees(App& app) { app.worktrees.records = stored_worktrees(app.backstage->store); }

void sweep_worktrees(App& app) {
    // Usually nothing was interrupted, and then no job is needed.
    if (begun_works(app.backstage->store).empty()) return;
    app.backstage->run(
        [&store = app.backstage->store](const Cancel& stop) { return finish_begun_works(store, stop); },
        [](App& state, std::vector<UnsentMessage> unsent) {
            read_worktrees(state);
            // Each message returns to the project it was written in, not to the folder in view.
            for (UnsentMessage& message : unsent)
                put_prompt_in_folder(state, message.folder, {.text = std::move(message.text)});
            reload_projects(state);
            refresh_folder(state);
        });
}

bool is_worktree_busy(const App& app, const WorktreeRecord& record) {
    // Git and a turn would change the same files, so either of them keeps the other out.
    return is_in_progress(app, record.root) || is_task_running_in(app, record.root);
}

void worktree_menu_opens(App& app, const WorktreeRecord& record) {
    const auto notice = app.worktrees.notices.find(record.root);
    // Opening the menu clears what was read or has gone stale, such as a success, a failure or an
    // unanswered question. Progress stays because it locks the worktree, and conflicts stay
    // because they still have to be resolved.
    if (notice != app.worktrees.notices.end() && notice->second.kind != Kind::progress &&
        notice->second.kind != Kind::conflicts)
        app.worktrees.notices.erase(notice);
    start_worktree_check(app, record, false);
}

void start_worktree_check(App& app, const WorktreeRecord& record, bool for_removal) {
    app.backstage->run(
        [&store = app.backstage->store, record, for_removal](const Cancel& stop) {
            const GitCaller caller{.is_person = for_removal, .cancel = stop};
            // The base is put right first, so the report isn't made against a branch that no
            // longer exists. The copy of the record is the job's own, since the list may be read
            // anew meanwhile.
            return removal_report(caller, with_living_base(store, caller, record));
        },
        [record, for_removal](App& state, Result<RemovalReport> report) {
            read_worktrees(state);
            // A merge or removal may have begun while git was counting. Replacing its notice would
            // unlock the worktree under it.
            if (is_in_progress(state, record.root)) return;  // its outcome comes
            if (!report)
                fail_with(state, record.root, report.error());
            else if (for_removal)
                say(state, record.root, {.kind = Kind::confirm_removal, .report = *std::move(report)});
            else
                state.worktrees.status.insert_or_assign(record.root, *std::move(report));
        });
}

void merge_worktree(App& app, const WorktreeRecord& record) {
    // The notice below is set before this function returns, so a second click ends here.
    if (is_worktree_busy(app, record)) return;
    say(app, record.root,
        {.kind = Kind::progress, .text = translate("Merging into {base}…", {{"base", record.base}})});
    // The title is taken here because the job must not reach into the window's state. It is that
    // of the thread in view.
    const ThreadState* thread = current_thread(std::as_const(app));
    app.backstage->run(
        [&store = app.backstage->store, record,
         title = thread ? thread->title : ""](const Cancel& stop) -> Result<MergeOutcome> {
            // If this can't be saved, nothing has been touched yet and the merge doesn't start.
            TRY(begin_work(store, BegunWork::Kind::merge, record));
            const sessions::BusyFolder busy(record.repo,
                                            {});  // the undo of a task there isn't to take this back
            auto outcome = merge_task_worktree({.is_person = true, .cancel = stop}, record, title);
            // The begun work stays in the store on purpose: git may have been stopped at any
            // point, and only a look at the repository tells how far it came.
            if (!outcome && outcome.error() == "Cancelled") return outcome;  // the next window looks
            // Nothing left to merge is as good as a merge: the base has everything either way.
            const bool is_merged = outcome && (outcome->kind == MergeOutcome::Kind::merged ||
                                               outcome->kind == MergeOutcome::Kind::already_merged);
            (void)(is_merged ? mark(store, record.root, &WorktreeRecord::merged, true)
                             : end_work(store, record.root));
            return outcome;
        },
        [record](App& state, Result<MergeOutcome> outcome) {
            // Must come first. A cancelled merge says nothing, so the progress notice would
            // otherwise stay and keep the worktree busy for good.
            state.worktrees.notices.erase(record.root);
            show_merge(state, record, std::move(outcome));
        });
}

void remove_confirmed_worktree(App& app, const WorktreeRecord& record, const RemovalReport& confirmed) {
    if (is_worktree_busy(app, record)) return;
    say(app, record.root, {.kind = Kind::progress, .text = translate("Removing worktree…")});
    // Noted before the job starts, because afterwards the record is removed and no longer found as
    // a live worktree.
    const std::vector<std::string> threads = threads_in_worktree(app, record.root);
    std::vector<std::shared_ptr<background::EngineConnection>> engines;
    // The job shares ownership of the connections, so they live until it has shut them down, even
    // if a thread is closed meanwhile.
    for (const std::string& id : threads)
        if (const auto& engine = app.threads.at(id).connection) engines.push_back(engine);
    app.backstage->run(
        [&store = app.backstage->store, record, confirmed,
         engines = std::move(engines)](const Cancel& stop) mutable -> Result<RemoveOutcome> {
            const GitCaller person{.is_person = true, .cancel = stop};
            RemovalReport now = TRY(removal_report(person, record));
            // The person agreed to lose what the report listed, and nothing more. If a commit or
            // file was added since, the new report goes back as a question, before an engine is
            // stopped or the work entered as begun.
            if (now != confirmed) return now;
            TRY(begin_work(store, BegunWork::Kind::remove, record));
            // The engines work inside the folder, so they end before it goes.
            for (const auto& engine : engines) engine->shut_down();
            engines.clear();
            // Gets the confirmed report along and may still answer with a report instead of a
            // removal. Then the begun work ends and the flag stays unset.
            auto outcome = remove_worktree(person, record, confirmed);
            if (!outcome && outcome.error() == "Cancelled") return outcome;
            (void)(outcome && std::holds_alternative<WorktreeRemoved>(*outcome)
                       ? mark(store, record.root, &WorktreeRecord::removed, true)
                       : end_work(store, record.root));
            return outcome;
        },
        [record, threads](App& state, Result<RemoveOutcome> outcome) {
            // As with a merge, a cancelled removal would otherwise leave its progress notice
            // behind.
            state.worktrees.notices.erase(record.root);
            show_removal(state, record, threads, std::move(outcome));
        });
}

void cancel_removal(App& app, const std::string& root) { app.worktrees.notices.erase(root); }

void ask_agent_to_resolve(App& app, const WorktreeRecord& record, const std::vector<std::string>& files) {
    if (is_worktree_busy(app, record)) return;
    std::string prompt = "Merging this branch into `" + printable(record.base) + "` conflicts in:\n";
    // A name may hold a line break, which `printable` turns into `\x0a`, so it can't pass for a
    // line of the instructions.
    for (const std::string& file : files) prompt += "- " + printable(file) + "\n";  // each on its line
    // Git allows characters in a branch name that a shell acts on. Quoted, `main;id` becomes
    // `'main;id'`, one argument and not two commands.
    prompt +=
        "\nIn this worktree, run `git merge " + printable(shell_quote(record.base)) +
        "`, resolve the conflicts so both sides keep their intent, check that the project still builds, "
        "and commit the merge with a plain message and no co-author lines. Do not push, and do not "
        "change any other folder.";
    // Goes to the thread in view, so the caller has to make sure that it is the one that works in
    // this worktree.
    send_message_to_thread(app, app.current_thread_id, {.text = std::move(prompt)}, false);
}

// False means that the message must not be sent now, and the notice says why. A folder that is no
// live worktree needs no preparation.
bool prepare_worktree_for_message(App& app, const std::string& folder) {
    const WorktreeRecord* record = find_live_worktree(app.worktrees.records, folder);
    if (!record) return true;
    const std::string root = record->root;
    if (is_in_progress(app, root)) {
        app.notice = translate("Git is still working in this worktree. Send again in a moment.");
        return false;
    }
    // The coming turn may change files and commits, so neither an old outcome nor an old count
    // holds any longer.
    app.worktrees.notices.erase(root);
    app.worktrees.status.erase(root);
    // May read the list of records anew, after which `record` points nowhere; hence the copy of
    // the root above.
    note_new_work(app, folder);
    return true;
}

void note_new_work(App& app, const std::string& folder) {
    const WorktreeRecord* record = find_live_worktree(app.worktrees.records, folder);
    // Most work comes before a merge, and then the store needn't be written.
    if (!record || !record->merged) return;
    (void)mark(app.backstage->store, record->root, &WorktreeRecord::merged, false);
    // The flag was changed in the store alone, and the window shows its own list.
    read_worktrees(app);
}

// Gives the record if deleting this thread would leave its worktree without a task, otherwise
// null. The pointer leads into the window's list and holds until that is read again.
const WorktreeRecord* last_task_of_worktree(const App& app, std::string_view thread) {
    const SidebarThread* row = find_sidebar_thread(app, thread);
    const WorktreeRecord* record = row ? find_live_worktree(app.worktrees.records, row->folder) : nullptr;
    // Without its repository nobody can remove it any more, nor lose it by this.
    if (!record || !is_folder(record->root) || !is_folder(record->repo)) return nullptr;
    const std::string key = project_key(row->folder);
    // All projects are searched, as one other thread with the same folder is enough to keep the
    // worktree within reach.
    for (const SidebarProject& project : app.projects)
        for (const SidebarThread& other : project.threads)
            if (other.id != thread && project_key(other.folder) == key) return nullptr;
    return record;
}

void leave_removed_worktrees(App& app) {
    std::vector<std::string> threads;
    // Looks among all records, since a live one is just what these threads no longer have. A
    // running thread is passed over until a later call finds its turn ended.
    for (const auto& [id, thread] : app.threads)
        if (const auto* record = find_worktree(app.worktrees.records, thread.folder);
            record && record->removed && !thread.running)
            threads.push_back(id);
    // Closing changes the map of threads, so it waits until the walk through it is over.
    if (!threads.empty()) open_anew(app, threads);
}

}  // namespace zelk::app
