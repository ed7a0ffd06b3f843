#include "app/state/worktrees/remove.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/folder.h"
#include "base/files/path.h"
#include "base/git/repository.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

std::string branch_ref(const std::string& branch) { return "refs/heads/" + branch; }

// Under this name lies a worktree that goes: nobody works in it any more, and nobody finds half of it.
std::string aside(const std::string& root) {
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
    if (!has_branch) return 0;
    const bool has_base = TRY(ref_exists(caller, record.repo, base));
    return count_commits(caller, record.repo,
                         has_base ? GitWords{branch, "--not", base}
                                  : GitWords{branch, "--not", "--exclude=" + record.branch, "--branches"});
}

struct Submodules {
    bool are_there{};
    std::vector<std::string> with_work;  // that is nowhere else
};

// Git keeps their commits with the worktree, and a merge brings them to the main folder's. `at` may have
// another name than the one that it knows.
bool has_own_work(const GitCaller& caller, const std::string& at, const std::string& main_folders) {
    const auto repository = git::repository_at(at);
    if (!repository) return false;
    const auto ask = [&](GitWords words) {
        words.insert(words.begin(), {"--git-dir=" + repository->git_dir, "--work-tree=" + at});
        return worktree_git_text(caller, at, std::move(words));
    };
    const auto changed = ask({"status", "--porcelain"});
    const auto unpublished = ask({"rev-list", "-1", "HEAD", "--not", "--remotes"});  // the youngest
    if (!changed || !changed->empty() || !unpublished) return true;
    return !unpublished->empty() && !is_ancestor(caller, main_folders, *unpublished, "HEAD").value_or(false);
}

Result<Submodules> look_at_submodules(const GitCaller& caller, const std::string& folder,
                                      const std::string& main_folder) {
    const std::vector<Submodule> all = TRY(list_submodules(caller, folder));
    Submodules found{.are_there = !all.empty(), .with_work = {}};
    for (const Submodule& one : all)
        // Their settings may start something: only a person's git looks into them.
        if (caller.is_person &&
            has_own_work(caller, join_path(folder, one.path), join_path(main_folder, one.path)))
            found.with_work.push_back(one.path + "/");
    return found;
}

// What would go with the folder, which may have another name by now. The questions are asked side by side:
// somebody waits for a menu.
Result<RemovalReport> look_into(const GitCaller& caller, const WorktreeRecord& record,
                                const std::string& folder) {
    Result<uint64_t> unique, detached;
    Result<Submodules> submodules;
    Result<std::vector<std::string>> unseen;
    Result<StatusEntries> status;
    const auto ask = [](const char* name, std::function<void()> question) {
        auto thread = Thread::start(name, question);
        if (!thread) question();
        return thread;
    };
    {
        const auto one = ask("unique-commits", [&] { unique = count_unique(caller, record); });
        const auto two = ask("lost-commits", [&] {
            detached = count_commits(caller, folder, {"HEAD", "--not", "--branches", "--tags", "--remotes"});
        });
        const auto three =
            ask("submodules", [&] { submodules = look_at_submodules(caller, folder, record.repo); });
        const auto four = ask("unseen-changes", [&] { unseen = unseen_changes(caller, folder); });
        status = status_entries(caller, folder,
                                {"--ignored", "--untracked-files=normal", "--ignore-submodules=dirty"});
    }  // waits for them
    RemovalReport report;
    report.unique_commits = TRY(std::move(unique));
    report.detached_commits = TRY(std::move(detached));
    Submodules inside = TRY(std::move(submodules));
    std::vector<std::string> more = TRY(std::move(unseen));
    report.has_submodules = inside.are_there;
    StatusEntries entries = TRY(std::move(status));
    report.changed = std::move(entries.changed);
    std::ranges::move(more, std::back_inserter(report.changed));
    std::ranges::move(inside.with_work, std::back_inserter(report.changed));
    report.ignored = std::move(entries.ignored);
    return report;
}

// The branch goes when the base has all of it.
Result<bool> delete_merged_branch(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string branch = branch_ref(record.branch), base = branch_ref(record.base);
    const bool has_branch = TRY(ref_exists(caller, record.repo, branch));
    const bool has_base = TRY(ref_exists(caller, record.repo, base));
    if (!has_branch || !has_base) return false;
    const bool is_merged = TRY(is_ancestor(caller, record.repo, branch, base));
    if (!is_merged) return false;
    // Git compares it with where it goes upstream, else with what the main folder happens to show.
    const std::string upstream = "branch." + record.branch;
    const GitOutput deleted = TRY(run_worktree_git(
        caller, record.repo,
        {"-c", upstream + ".remote=.", "-c", upstream + ".merge=" + base, "branch", "-d", record.branch}));
    return deleted.code == 0;
}

// Git forgets it. What lay there has another name by now.
Result<void> unregister(const GitCaller& caller, const WorktreeRecord& record, bool locked_too = false) {
    GitWords words{"worktree", "remove", record.root};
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

// What stands in its way gets a name beside it.
void move_into(const Folder& from, const Folder& to) {
    const auto names = from.names();
    if (!names) return;
    for (const std::string& name : *names) {
        if (!to.exists(name).value_or(true)) {
            (void)from.rename(name, to, name);
            continue;
        }
        const auto inner = from.folder(name), there = to.folder(name);
        if (inner && there) {
            move_into(*inner, *there);
            ::unlinkat(from.fd(), name.c_str(), AT_REMOVEDIR);
        } else {
            (void)from.rename(name, to, name + ".saved-" + std::to_string(wall_ms()));
        }
    }
}

// The worktree has its name again. An editor, or a server that still runs, may have made the folder anew in
// the meantime: what they wrote is then in the worktree as well.
Result<void> bring_back(const std::string& away, const std::string& root) {
    auto back = rename_folder(away, root);
    if (back || !is_there(root)) return back;
    if (::renameat2(AT_FDCWD, away.c_str(), AT_FDCWD, root.c_str(), RENAME_EXCHANGE) != 0) return back;
    const auto late = Folder::open(away), worktree = Folder::open(root);
    if (late && worktree) move_into(*late, *worktree);
    ::rmdir(away.c_str());  // unless something had to stay
    return {};
}

// Whether git still knows the worktree whose folder this is.
bool is_registered(const std::string& folder) {
    constexpr std::string_view kMark = "gitdir: ";
    const auto text = read_file(folder + "/.git", 1 << 16);
    if (!text || !text->starts_with(kMark)) return false;
    return is_there(std::string(trim(std::string_view(*text).substr(kMark.size()))));
}

}  // namespace

Result<RemovalReport> removal_report(const GitCaller& caller, const WorktreeRecord& record) {
    if (is_there(record.root)) {
        TRY(check_worktree_connected(caller, record.root));
        return look_into(caller, record, record.root);
    }
    RemovalReport report;
    report.unique_commits = TRY(count_unique(caller, record));
    return report;
}

Result<RemoveOutcome> remove_worktree(const GitCaller& caller, const WorktreeRecord& record,
                                      const std::optional<RemovalReport>& confirmed) {
    const std::string away = aside(record.root);
    // Left there by a removal that failed: it isn't gone, and nobody has agreed to that.
    if (!is_there(record.root) && is_registered(away)) TRY(bring_back(away, record.root));
    const RemovalReport report = TRY(removal_report(caller, record));
    const bool at_risk = report.has_unique_work() || report.has_submodules || report.unique_commits > 0;
    if (confirmed ? *confirmed != report : at_risk) return report;

    const bool stands = is_there(record.root);
    if (stands) {
        TRY(rename_folder(record.root, away));
        // An editor may have saved a file until this moment.
        auto last = look_into(caller, record, away);
        auto gone = last && *last == report ? unregister(caller, record) : Result<void>();
        if (!last || *last != report || !gone) {
            TRY(bring_back(away, record.root));
            if (!last) return std::unexpected(last.error());
            if (!gone) return std::unexpected(gone.error());
            return *std::move(last);
        }
    } else {
        TRY(unregister(caller, record));
    }
    remove_folder(away);
    const bool branch_deleted = TRY(delete_merged_branch(caller, record));
    return WorktreeRemoved{branch_deleted};
}

Result<void> undo_worktree(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string away = aside(record.root);
    if (is_there(record.root)) TRY(rename_folder(record.root, away));
    // Git may never have heard of it, and the repository may be gone.
    if (auto gone = unregister(caller, record, true); !gone) {
        if (gone.error() == "Cancelled") {
            if (is_there(away)) TRY(bring_back(away, record.root));
            return gone;
        }
        trace("worktrees", "{}: {}", record.root, gone.error().text);
    }
    remove_folder(away);
    (void)delete_merged_branch(caller, record);
    return {};
}

Result<bool> settle_removal(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string away = aside(record.root);
    // Git can't be asked about a repository that isn't there, as on a disk that comes later.
    if (is_there(away) && (is_registered(away) || !is_there(record.repo))) {
        TRY(bring_back(away, record.root));
        return false;
    }
    if (is_there(record.root)) return false;  // it never began
    (void)unregister(caller, record);         // mostly done already
    remove_folder(away);
    TRY(delete_merged_branch(caller, record));
    return true;
}

}  // namespace zelk::app
