/*
 * Finds out what work would be lost with a git worktree, removes the worktree, and settles a
 * removal that was cut short. A removal first renames the folder to a sibling name, looks at it
 * again there, has git forget it, deletes the files and at last deletes the branch if its base
 * contains it. No state is kept in memory between calls: settle_removal reads from the disk how
 * far things got, so the order of these steps matters.
 */
#include "app/worktrees/remove.h"

#include <sys/stat.h>
#include <unistd.h>

#include <functional>
#include <utility>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

std::string branch_ref(const std::string& branch) { return "refs/heads/" + branch; }

// lstat does not follow links, so a link that points nowhere still counts as there. A path that
// cannot be examined for whatever reason counts as absent.
bool is_there(const std::string& path) {
    struct stat status{};
    return ::lstat(path.c_str(), &status) == 0;
}

// Under this name lies a worktree that goes: nobody works in it any more, and nobody finds half of it.
std::string aside(const std::string& root) {
    // The name follows from the root alone, so a later settle_removal finds the folder again:
    // /w/fix becomes /w/.removing-fix. The parent stays the same, so the move is a plain rename.
    return join_path(parent_path(root), ".removing-" + std::string(file_name(root)));
}

Result<void> rename_folder(const std::string& from, const std::string& to) {
    if (::rename(from.c_str(), to.c_str()) == 0) return {};
    const Error error = error_from_errno(errno);
    return fail(error.name, error_notice(error.name));
}

Result<uint64_t> count_unique(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string branch = branch_ref(record.branch), base = branch_ref(record.base);
    const bool has_branch = TRY(ref_exists(caller, record.repo, branch));
    // A branch that is already gone has no commits left to lose.
    if (!has_branch) return 0;
    const bool has_base = TRY(ref_exists(caller, record.repo, base));
    // Without the base, a commit is unique when no other local branch reaches it. --exclude works
    // only on the --branches after it, and takes the name without refs/heads/.
    return count_commits(caller, record.repo,
                         has_base ? GitWords{branch, "--not", base}
                                  : GitWords{branch, "--not", "--exclude=" + record.branch, "--branches"});
}

Result<bool> has_submodules(const GitCaller& caller, const std::string& folder) {
    const std::string staged = TRY(worktree_git_stdout(caller, folder, {"ls-files", "--stage", "-z"}));
    constexpr std::string_view kSubmodule = "160000 ";
    // With -z each entry begins with its mode and ends in a NUL. Looking only at the start and
    // right after a NUL keeps a path that contains the same digits from matching.
    return staged.starts_with(kSubmodule) || staged.contains(std::string(1, '\0') + std::string(kSubmodule));
}

// What would go with the folder, which may have another name by now. The questions are asked side by side:
// somebody waits for a menu.
Result<RemovalReport> look_into(const GitCaller& caller, const WorktreeRecord& record,
                                const std::string& folder) {
    // These outlive the inner block because the threads write into them. Each question fills its
    // own result, so no lock is needed, but none may be read before the block has ended.
    Result<uint64_t> unique, detached;
    Result<bool> submodules;
    Result<StatusEntries> status;
    const auto ask = [](const char* name, std::function<void()> question) {
        auto thread = Thread::start(name, question);
        // If no thread can be had, the question runs here at once, so its result is filled in
        // either case.
        if (!thread) question();
        return thread;
    };
    {
        const auto one = ask("unique-commits", [&] { unique = count_unique(caller, record); });
        const auto two = ask("lost-commits", [&] {
            // With HEAD on a branch this gives 0, since --branches reaches the same commits. It
            // counts only what a detached HEAD alone holds on to.
            detached = count_commits(caller, folder, {"HEAD", "--not", "--branches", "--tags", "--remotes"});
        });
        const auto three = ask("submodules", [&] { submodules = has_submodules(caller, folder); });
        status = status_entries(caller, folder,
                                {"--ignored", "--untracked-files=normal", "--ignore-submodules=dirty"});
    }  // waits for them
    RemovalReport report;
    report.unique_commits = TRY(std::move(unique));
    report.detached_commits = TRY(std::move(detached));
    report.has_submodules = TRY(std::move(submodules));
    StatusEntries entries = TRY(std::move(status));
    report.changed = std::move(entries.changed);
    report.ignored = std::move(entries.ignored);
    return report;
}

// The branch goes when the base has all of it.
Result<bool> delete_merged_branch(const GitCaller& caller, const WorktreeRecord& record,
                                  const char* how = "-d") {
    // False means that the branch stays: it or its base is missing, it has commits of its own, or
    // git refused. Even after the ancestor check, -d can refuse, because git compares with the
    // upstream or HEAD; -D skips that test.
    const std::string branch = branch_ref(record.branch), base = branch_ref(record.base);
    const bool has_branch = TRY(ref_exists(caller, record.repo, branch));
    const bool has_base = TRY(ref_exists(caller, record.repo, base));
    if (!has_branch || !has_base) return false;
    const bool is_merged = TRY(is_ancestor(caller, record.repo, branch, base));
    if (!is_merged) return false;
    const GitOutput deleted = TRY(run_worktree_git(caller, record.repo, {"branch", how, record.branch}));
    return deleted.code == 0;
}

// Git forgets it. What lay there has another name by now.
Result<void> unregister(const GitCaller& caller, const WorktreeRecord& record, bool locked_too = false) {
    GitWords words{"worktree", "remove", record.root};
    // Git wants --force twice for a locked worktree. The words go in front of the path: worktree
    // remove --force --force ROOT.
    if (locked_too) words.insert(words.begin() + 2, {"--force", "--force"});
    const GitOutput done = TRY(run_worktree_git(caller, record.repo, std::move(words)));
    if (done.code != 0) return git_failure(done);
    return {};
}

void remove_folder(const std::string& path) {
    remove_path_tree(path);
    ::rmdir(
        std::string(parent_path(path)).c_str());  // of this repository's worktrees; stays where others are
}

// Whether git still knows the worktree whose folder this is.
bool is_registered(const std::string& folder) {
    constexpr std::string_view kMark = "gitdir: ";
    const auto text = read_file(folder + "/.git", 1 << 16);
    if (!text || !text->starts_with(kMark)) return false;
    // The .git file of a worktree names git's own folder for it, which disappears when git forgets
    // the worktree. So the file alone proves nothing; its target must exist too.
    return is_there(std::string(trim(std::string_view(*text).substr(kMark.size()))));
}

}  // namespace

Result<RemovalReport> removal_report(const GitCaller& caller, const WorktreeRecord& record) {
    if (is_there(record.root)) {
        TRY(check_worktree_connected(caller, record.root));
        return look_into(caller, record, record.root);
    }
    // With the folder gone only the branch can still hold work; the other fields keep their
    // defaults.
    RemovalReport report;
    report.unique_commits = TRY(count_unique(caller, record));
    return report;
}

Result<RemoveOutcome> remove_worktree(const GitCaller& caller, const WorktreeRecord& record,
                                      const std::optional<RemovalReport>& confirmed) {
    const RemovalReport report = TRY(removal_report(caller, record));
    const bool at_risk = report.has_unique_work() || report.has_submodules || report.unique_commits > 0;
    // A returned report means that nothing was removed. A confirmation holds only for exactly what
    // was shown: if 2 unique commits were confirmed and there are 3 by now, the new report goes
    // back to be asked about again.
    if (confirmed ? *confirmed != report : at_risk) return report;

    const std::string away = aside(record.root);
    const bool stands = is_there(record.root);
    if (stands) {
        TRY(rename_folder(record.root, away));
        // An editor may have saved a file until this moment.
        auto last = look_into(caller, record, away);
        // Git is told only if the second look succeeded and equals the first. Otherwise this is an
        // empty success, and the next condition catches the case by `last`.
        auto gone = last && *last == report ? unregister(caller, record) : Result<void>();
        // Whichever step failed, the folder gets its old name back before the answer is returned.
        if (!last || *last != report || !gone) {
            TRY(rename_folder(away, record.root));
            if (!last) return std::unexpected(last.error());
            if (!gone) return std::unexpected(gone.error());
            return *std::move(last);
        }
    } else {
        TRY(unregister(caller, record));
    }
    // Files go only after git has forgotten the worktree. If it stops in here, settle_removal
    // finds a folder that is no longer registered and finishes the job.
    remove_folder(away);
    const bool branch_deleted = TRY(delete_merged_branch(caller, record));
    return WorktreeRemoved{branch_deleted};
}

// Only a failed rename makes this fail. Even with -D the branch goes only if its base contains it,
// so commits made on it survive.
Result<void> undo_worktree(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string away = aside(record.root);
    if (is_there(record.root)) TRY(rename_folder(record.root, away));
    // Git may never have heard of it, and the repository may be gone.
    if (auto gone = unregister(caller, record, true); !gone)
        trace("worktrees", "{}: {}", record.root, gone.error().text);
    remove_folder(away);
    (void)delete_merged_branch(caller, record, "-D");
    return {};
}

Result<bool> settle_removal(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string away = aside(record.root);
    if (is_there(record.root)) return false;  // it never began
    // Git still knows it, so the removal stopped between the rename and unregistering, and the
    // folder is put back. If the folder is missing too, this is false and the rest is cleared up.
    if (is_registered(away)) {
        TRY(rename_folder(away, record.root));
        return false;
    }
    (void)unregister(caller, record);  // mostly done already
    remove_folder(away);
    TRY(delete_merged_branch(caller, record));
    return true;
}

}  // namespace zelk::app
