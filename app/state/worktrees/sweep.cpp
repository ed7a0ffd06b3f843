/*
 * Finishes work on worktrees that another process began and didn't live to end. Entries of
 * processes that are gone are first claimed for this one; then each waits for a git that still
 * runs for it and is settled by its kind, and its entry is dropped. Whatever can't be judged
 * counts as work worth keeping. A cancelled sweep leaves its entries in the store, where a later
 * process can claim them.
 */
#include "app/state/worktrees/sweep.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>

#include "app/state/worktrees/create.h"
#include "app/state/worktrees/merge.h"
#include "app/state/worktrees/remove.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/repository.h"
#include "base/process/identity.h"
#include "base/process/pidfd.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/index.h"

namespace zelk::app {
namespace {

// What nobody does any more is ours from now on.
std::vector<BegunWork> take_over(background::AppStore& store) {
    std::vector<BegunWork> taken;
    const std::string identity = process_identity(::getpid()).value_or("");
    auto saved = change_worktrees(store, [&](WorktreeRecords&, std::vector<BegunWork>& begun) {
        for (BegunWork& work : begun) {
            const SameProcess now = same_process(static_cast<pid_t>(work.process), work.identity);
            // Either no process has that number any more, or a different one got it since. Work of
            // a process that still runs, or of which this can't be told, stays with it.
            if (now != SameProcess::gone && now != SameProcess::another) continue;
            work.process = ::getpid();
            work.identity = identity;
            taken.push_back(work);
        }
    });
    // A claim that wasn't saved is none: another window could take the same work.
    if (!saved) taken.clear();
    return taken;
}

// A git that still runs, with that word or in that folder; it outlives the window.
Fd running_git(std::string_view word, std::string_view folder = {}) {
    const auto processes = Folder::open("/proc");
    const auto names = processes ? processes->names() : Result<std::vector<std::string>>();
    for (const std::string& name : names.value_or(std::vector<std::string>())) {
        const auto pid = read_number<pid_t>(name);
        if (!pid || *pid == ::getpid()) continue;
        Fd process(::pidfd_open(*pid, 0));  // before the look: the number stays its own
        const auto line = process ? read_file("/proc/" + name + "/cmdline", 1 << 20) : fail("");
        if (!line) continue;
        // The arguments in `cmdline` are separated by zero bytes, so a path with spaces stays one
        // word.
        const std::vector<std::string_view> words = split(*line, '\0');
        if (file_name(words.front()) != "git") continue;
        if (contains(words, word)) return process;
        if (!folder.empty() && is_inside(real_path("/proc/" + name + "/cwd").value_or(""), folder))
            return process;
    }
    return {};
}

// False when we are to stop first.
bool wait_for_git(std::string_view word, const Cancel& cancel) {
    // Looks again after each git that ends, since another may be at work as well. A pidfd turns
    // readable when its process ends, so the wait needs no repeated asking.
    for (;;) {
        const Fd process = running_git(word);
        if (!process) return !cancel.requested();
        if (!wait_for_fd(process.get(), POLLIN, Deadline(), cancel)) return false;
    }
}

bool is_locked_by_dead(const GitCaller& person, const std::string& repo) {
    // A lock file alone doesn't tell whether its git is alive. It counts as left behind only when
    // no git is found that names the repository or works inside it, and a check that fails counts
    // as no lock.
    return git_path_exists(person, repo, "index.lock").value_or(false) && !running_git(repo, repo);
}

bool has_task(const std::string& root) {
    auto sessions = sessions::SessionStore::of_home();
    auto index = sessions ? sessions::load_index(*sessions) : fail("");
    if (!index) return true;  // it may well
    // The stored index may lag behind the sessions, and a task missed here could cost it its
    // worktree.
    sessions::refresh_index(*sessions, *index);
    return std::ranges::any_of(index->entries(), [&](const sessions::IndexEntry& entry) {
        return !entry.deleted && is_inside(entry.workspace, root);
    });
}

// Whether somebody has worked there all the same. Git locks a worktree until it is whole.
bool holds_work(const GitCaller& person, const WorktreeRecord& record) {
    // Without the repository git can't be asked, so a folder that still stands counts as work.
    if (!is_there(record.repo)) return is_there(record.root);  // as on a disk that comes later
    const auto repository = git::repository_at(record.root);
    // No repository there, or one still locked, means that git never finished making it, so nobody
    // can have worked in it.
    if (!repository || is_there(repository->git_dir + "/locked")) return false;
    const auto report = removal_report(person, record);
    if (!report) return true;  // it may well, and what git can't tell today it tells tomorrow
    // A changed path counts only if something is there. When git was stopped halfway through
    // writing the files, the missing ones count as changed too, yet nothing would be lost with
    // them.
    return report->unique_commits > 0 || report->detached_commits > 0 ||
           std::ranges::any_of(report->changed, [&](const std::string& path) {
               return is_there(join_path(record.root, path));
           });
}

}  // namespace

std::vector<UnsentMessage> finish_begun_works(background::AppStore& store, const Cancel& cancel) {
    std::vector<UnsentMessage> unsent;
    if (begun_works(store).empty()) return unsent;
    const GitCaller person{.is_person = true, .cancel = cancel};
    for (const BegunWork& work : take_over(store)) {
        // Read anew for each work, because the one before may have taken a record away.
        const WorktreeRecords records = stored_worktrees(store);
        const auto found = std::ranges::find(records, work.root, &WorktreeRecord::root);
        if (found == records.end()) {
            (void)end_work(store, work.root);
            continue;
        }
        const bool is_merge = work.kind == BegunWork::Kind::merge;
        // A merge is recognised by the branch among git's arguments, the other kinds by the
        // worktree's path. When stopped here, the remaining entries stay in the store.
        if (!wait_for_git(is_merge ? found->branch : found->root, cancel)) break;
        Result<bool> done = true;
        switch (work.kind) {
            case BegunWork::Kind::make:
                // A task did come to be, or somebody worked there: the worktree and its record
                // stay, and only the entry goes.
                if (has_task(work.root) || holds_work(person, *found)) break;
                if (auto gone = forget_new_worktree(store, *found, cancel); !gone)
                    done = std::unexpected(gone.error());
                // The message goes back even when the worktree couldn't be taken away.
                if (!work.message.empty()) unsent.push_back({found->project, work.message});
                break;
            case BegunWork::Kind::merge:
                done = settle_merge(person, *found, is_locked_by_dead(person, found->repo));
                break;
            case BegunWork::Kind::remove: done = settle_removal(person, *found); break;
        }
        if (!done) trace("worktrees", "{} stays as it is: {}", work.root, done.error().text);
        if (cancel.requested()) break;  // the next window goes on
        (void)change_worktrees(store, [&](WorktreeRecords& now, std::vector<BegunWork>& begun) {
            // The entry goes after a failure too, so the same work isn't tried again at every
            // start.
            std::erase_if(begun, [&](const BegunWork& each) { return each.root == work.root; });
            // A merge or removal that turns out not to have happened leaves its flag as it was,
            // and `make` has no flag.
            if (!done || !*done || work.kind == BegunWork::Kind::make) return;
            for (WorktreeRecord& record : now)
                if (record.root == work.root) (is_merge ? record.merged : record.removed) = true;
        });
    }
    return unsent;
}

}  // namespace zelk::app
