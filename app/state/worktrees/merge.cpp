#include "app/state/worktrees/merge.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <unordered_set>

#include "app/state/checkpoints/work_file.h"
#include "app/state/thread_title.h"
#include "app/state/worktrees/submodules.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/path.h"
#include "base/sync/cancel.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

using Paths = std::vector<std::string>;
constexpr size_t kMostMarkedBytes = 64 << 20;

std::unexpected<Error> refuse(std::string sentence) { return fail("NotMerged", std::move(sentence)); }

void sort_once(Paths& paths) {
    std::ranges::sort(paths);
    const auto same = std::ranges::unique(paths);
    paths.erase(same.begin(), same.end());
}

Result<void> check_main_folder(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string current = current_branch(caller, record.repo);
    if (current.empty())
        return refuse(translate("The main folder isn't on a branch. Switch it to {base}, then merge.",
                                {{"base", record.base}}));
    if (current != record.base)
        return refuse(translate("The main folder is on {current}. Switch it to {base}, then merge.",
                                {{"current", current}, {"base", record.base}}));
    bool is_busy = false;
    for (const char* name :
         {"MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD", "rebase-merge", "rebase-apply"}) {
        const bool is_there = TRY(git_path_exists(caller, record.repo, name));
        is_busy = is_busy || is_there;
    }
    const std::string unmerged = TRY(worktree_git_stdout(caller, record.repo, {"ls-files", "--unmerged"}));
    if (is_busy || !unmerged.empty())
        return refuse(
            translate("The main folder is in the middle of another merge or rebase. Finish that first."));
    return {};
}

Result<Paths> list_paths(const GitCaller& caller, const std::string& folder, GitWords words) {
    const std::string out = TRY(worktree_git_stdout(caller, folder, std::move(words)));
    return split_nul_list(out);
}

Result<Paths> staged_files(const GitCaller& caller, const std::string& folder) {
    Paths files = TRY(list_paths(caller, folder, {"diff", "--cached", "--name-only", "--no-renames", "-z"}));
    // Only announced, by `git add -N`: git makes no commit over these either.
    Paths announced = TRY(list_paths(caller, folder, {"diff", "--name-only", "--diff-filter=A", "-z"}));
    std::ranges::move(announced, std::back_inserter(files));
    return files;
}

// Files in conflict, and whether both sides still have them.
Result<std::map<std::string, bool>> unmerged_files(const GitCaller& caller, const std::string& folder) {
    const Paths entries = TRY(list_paths(caller, folder, {"ls-files", "--unmerged", "-z"}));
    std::map<std::string, std::string> sides;
    for (const std::string& entry : entries)  // "MODE ID SIDE", a tab, the path
        if (const size_t tab = entry.find('\t'); tab != entry.npos && tab > 0)
            sides[entry.substr(tab + 1)] += entry[tab - 1];
    std::map<std::string, bool> files;
    for (const auto& [path, found] : sides) files[path] = found.contains('2') && found.contains('3');
    return files;
}

struct Trial {
    MergeOutcome outcome;  // merged: the files that the merge would write
    std::string tree{};    // what they will be
    bool is_forward{};     // the base has nothing that the task lacks
    bool was_staged{};     // the main folder has staged changes of the person's
};

// Nothing is touched for it. An older git can't tell where the merge would conflict: there the merge itself
// does.
Result<Trial> try_merge(const GitCaller& caller, const std::string& repo, const std::string& base,
                        const std::string& branch) {
    const bool is_forward = TRY(is_ancestor(caller, repo, base, branch));
    const GitOutput trial = TRY(run_worktree_git(
        caller, repo, {"merge-tree", "--write-tree", "--name-only", "--no-messages", "-z", base, branch}));
    if (trial.code != 0 && trial.code != 1) {
        Paths files = TRY(
            list_paths(caller, repo, {"diff", "--no-renames", "--name-only", "-z", base + "..." + branch}));
        return Trial{{MergeOutcome::Kind::merged, std::move(files)}, is_forward ? branch : "", is_forward};
    }
    Paths parts = split_nul_list(trial.out);
    if (parts.empty()) return git_failure(trial);
    std::string tree = parts.front();
    parts.erase(parts.begin());
    if (trial.code == 1) {
        // "NAME~refs_heads_main" is a file where the other side has a folder.
        for (std::string& part : parts) part.resize(std::min(part.find("~refs_heads_"), part.size()));
        sort_once(parts);
        return Trial{{MergeOutcome::Kind::conflicts, std::move(parts)}};
    }
    Paths files =
        TRY(list_paths(caller, repo, {"diff-tree", "-r", "--no-renames", "--name-only", "-z", base, tree}));
    return Trial{{MergeOutcome::Kind::merged, std::move(files)}, std::move(tree), is_forward};
}

// What a git that was killed leaves behind: no other can work there until that goes.
Result<void> remove_lock(const GitCaller& caller, const std::string& repo) {
    const std::string lock = TRY(path_in_git(caller, repo, "index.lock"));
    ::unlink(lock.c_str());
    return {};
}

// Another git that holds the index is mostly done in a moment. Where it isn't, this one may only have noted
// that it merges: somebody's next commit would pass for the merge, without what the task did.
Result<GitOutput> abort_merge(const GitCaller& caller, const std::string& repo) {
    const Deadline patience = Deadline::in_ms(1500);
    GitOutput abort = TRY(run_to_the_end(caller, repo, {"merge", "--abort"}));
    while (abort.code != 0 && abort.err.contains("index.lock") && !patience.passed()) {
        caller.cancel.wait(Deadline::in_ms(20));
        abort = TRY(run_to_the_end(caller, repo, {"merge", "--abort"}));
    }
    if (abort.code == 0) return abort;
    const Paths staged = TRY(staged_files(caller, repo));
    if (staged.empty()) TRY(run_to_the_end(caller, repo, {"merge", "--quit"}));
    return abort;
}

// The person's uncommitted work. Git takes it away while it undoes a merge that failed, and on a full disk it
// can't put it back.
struct KeptChanges {
    Paths files{};
    std::string commit{};  // that nothing names
    std::string head{};    // what git goes back to
};

Result<KeptChanges> keep_changes(const GitCaller& caller, const std::string& repo) {
    KeptChanges kept;
    kept.files = TRY(list_paths(caller, repo, {"diff", "--name-only", "--no-renames", "-z", "HEAD"}));
    if (kept.files.empty()) return kept;
    kept.commit = TRY(worktree_git_text(caller, repo, {"stash", "create"}));
    if (kept.commit.empty()) return KeptChanges();  // they lie in submodules, where git leaves them
    kept.head = TRY(worktree_git_text(caller, repo, {"rev-parse", kept.commit + "^"}));
    return kept;
}

// A merge that ended half way, as on a full disk or with the power: what it wrote goes, and what it replaced
// comes back. All that goes is in a commit; files with other words are somebody's, and stay.
Result<void> take_back(const GitCaller& caller, const std::string& repo, const Trial& trial,
                       const KeptChanges& kept) {
    if (trial.tree.empty()) return {};
    const std::string listed = TRY(worktree_git_stdout(caller, repo, {"ls-tree", "-r", "-z", trial.tree}));
    std::map<std::string_view, std::string_view> merged;  // "MODE blob ID" of each path
    for (std::string_view entry : split(listed, '\0'))
        if (const size_t tab = entry.find('\t'); tab != entry.npos)
            merged[entry.substr(tab + 1)] = entry.substr(0, tab);
    const Folder root = TRY(Folder::open(repo));
    // Nothing, or a committed file or its beginning.
    const auto is_gits = [&](const std::string& path, const std::string& head) {
        if (!is_there(join_path(repo, path))) return true;
        const auto folder = open_work_folder(root, std::string(parent_path(path)), false);
        if (!folder) return false;
        const std::string_view entry = merged[path], id = entry.substr(entry.rfind(' ') + 1);
        const WorkEntry now = read_work_entry(*folder, std::string(file_name(path)), id.size() == 64);
        if (now.kind != WorkEntry::Kind::content) return false;
        return now.bytes.empty() || now.state.id == id ||
               std::ranges::any_of(std::array{trial.tree, head}, [&](const std::string& tree) {
                   const auto text =
                       worktree_git_stdout(caller, repo, {"cat-file", "--filters", tree + ":" + path});
                   return text && text->starts_with(now.bytes);
               });
    };
    const Paths changed = TRY(main_folder_conflicts(caller, repo, trial.outcome.files));
    std::unordered_set<std::string_view> gone;
    for (const std::string& path : changed) {
        const std::string place = join_path(repo, path);
        if (!is_gits(path, "HEAD") || (is_there(place) && ::unlink(place.c_str()) != 0)) continue;
        gone.insert(path);
        for (std::string above(parent_path(path)); !above.empty(); above = parent_path(above))
            if (::rmdir(join_path(repo, above).c_str()) != 0) break;
    }
    // Git writes the index before it finds that somebody has committed meanwhile: the next commit would take
    // that back.
    if (!trial.was_staged) TRY(worktree_git_stdout(caller, repo, {"reset", "--quiet"}));
    const Paths missing = TRY(list_paths(caller, repo, {"ls-files", "--deleted", "-z"}));
    std::string replaced, lost;
    for (const std::string& path : missing)
        if (gone.contains(path)) (replaced += path) += '\0';
    // What somebody has written there by now stays: git says so, and that isn't our failure.
    TRY(run_worktree_git(caller, repo, {"checkout-index", "--quiet", "-z", "--stdin"}, replaced));
    for (const std::string& path : kept.files)
        if (is_gits(path, kept.head)) (lost += path) += '\0';
    if (!lost.empty())
        TRY(worktree_git_stdout(caller, repo,
                                {"--literal-pathspecs", "restore", "--worktree", "--source=" + kept.commit,
                                 "--pathspec-from-file=-", "--pathspec-file-nul"},
                                lost));
    return {};
}

Result<MergeOutcome> merge_now(const GitCaller& caller, const WorktreeRecord& record, const Trial& trial) {
    const KeptChanges kept = trial.is_forward ? KeptChanges() : TRY(keep_changes(caller, record.repo));
    GitOutput merge = TRY(run_to_the_end(caller, record.repo,
                                         {"-c", "merge.autoStash=false", "merge", "--quiet", "--ff",
                                          "--commit", "--no-squash", "--no-edit", record.branch}));
    if (merge.code == 0) {
        const bool has_arrived =
            TRY(is_ancestor(caller, record.repo, "refs/heads/" + record.branch, "refs/heads/" + record.base));
        if (!has_arrived) TRY(check_main_folder(caller, record));  // somebody switched it at this moment
        if (const auto moved = move_merged_submodules(caller, record.repo, record.root); !moved)
            trace("worktree", "a submodule stays where it was: {}", moved.error().text);
        return MergeOutcome{MergeOutcome::Kind::merged};
    }
    const bool has_begun = TRY(git_path_exists(caller, record.repo, "MERGE_HEAD"));
    if (!has_begun) {
        if (merge.code == -1) TRY(remove_lock(caller, record.repo));
        // Where another git has the lock, this one hasn't begun, and half a file is the other's.
        const bool is_locked = TRY(git_path_exists(caller, record.repo, "index.lock"));
        if (!is_locked) TRY(take_back(caller, record.repo, trial, kept));
        return git_failure(merge);
    }
    const auto unmerged = TRY(unmerged_files(caller, record.repo));
    const GitOutput abort = TRY(abort_merge(caller, record.repo));
    if (abort.code != 0) {
        const bool is_locked = TRY(git_path_exists(caller, record.repo, "index.lock"));
        if (is_locked || !unmerged.empty()) return git_failure(abort);
        // Somebody wrote to a merged file meanwhile, which git would have to throw away.
        TRY(run_to_the_end(caller, record.repo, {"merge", "--quit"}));
        TRY(take_back(caller, record.repo, trial, kept));
    }
    if (unmerged.empty()) {
        // A hook said no, and git in a last line that the merge can be completed: no more.
        merge.err = trim(merge.err);
        if (merge.code == 1) merge.err.resize(std::min(merge.err.rfind('\n'), merge.err.size()));
        return git_failure(merge);
    }
    MergeOutcome outcome{MergeOutcome::Kind::conflicts};
    for (const auto& [path, both] : unmerged) outcome.files.push_back(path);
    return outcome;
}

bool is_younger(const std::string& path, const std::string& than) {
    struct stat one{}, other{};
    if (::lstat(path.c_str(), &one) != 0 || ::stat(than.c_str(), &other) != 0) return true;
    return std::pair(one.st_mtim.tv_sec, one.st_mtim.tv_nsec) >
           std::pair(other.st_mtim.tv_sec, other.st_mtim.tv_nsec);
}

bool has_conflict_markers(std::string_view text) {
    return std::ranges::any_of(split(text, '\n'), [](std::string_view line) {
        return line.starts_with("<<<<<<< ") || line.starts_with(">>>>>>> ");
    });
}

std::string commit_message(std::string_view title) {
    for (std::string_view line : split(title, '\n'))
        if (line = trim(line); !line.empty())
            return is_placeholder_title(line) ? "Update from task" : std::string(line);
    return "Update from task";
}

std::string_view bare(std::string_view path) {
    while (path.ends_with('/')) path.remove_suffix(1);
    return path;
}

// The file or link at that place, or above it, that a merge would replace; empty: there is none.
std::string_view untracked_at(const std::string& folder, std::string_view path) {
    for (size_t end = path.find('/');; end = path.find('/', end + 1)) {
        const std::string_view part = path.substr(0, end);
        struct stat status{};
        if (::lstat(join_path(folder, part).c_str(), &status) != 0) return {};
        if (end == path.npos || !S_ISDIR(status.st_mode)) return part;
    }
}

}  // namespace

Result<MergeOutcome> merge_task_worktree(const GitCaller& caller, const WorktreeRecord& record,
                                         std::string_view title) {
    TRY(check_worktree_connected(caller, record.root));
    TRY(check_main_folder(caller, record));
    if (current_branch(caller, record.root) != record.branch)
        return refuse(translate("The worktree is no longer on {branch}. Switch it back, then merge.",
                                {{"branch", record.branch}}));
    // The task may have merged the base: that is not to be taken back, but by a later choice.
    TRY(move_merged_submodules(caller, record.root, record.repo));
    TRY(worktree_git_stdout(caller, record.root, {"update-ref", "ORIG_HEAD", "HEAD"}));
    TRY(commit_worktree_changes(caller, record.root, title));

    const std::string base = "refs/heads/" + record.base, branch = "refs/heads/" + record.branch;
    const uint64_t commits = TRY(count_commits(caller, record.repo, {branch, "--not", base}));
    if (commits == 0) return MergeOutcome{MergeOutcome::Kind::already_merged};
    Trial trial = TRY(try_merge(caller, record.repo, base, branch));
    if (trial.outcome.kind == MergeOutcome::Kind::conflicts) return trial.outcome;
    Paths in_the_way = TRY(main_folder_conflicts(caller, record.repo, trial.outcome.files));
    if (!in_the_way.empty())
        return MergeOutcome{MergeOutcome::Kind::main_folder_dirty, std::move(in_the_way)};
    const Paths staged = TRY(staged_files(caller, record.repo));
    trial.was_staged = !staged.empty();
    if (trial.was_staged && !trial.is_forward)
        return refuse(translate("The main folder has staged changes. Commit or unstage them, then merge."));
    return merge_now(caller, record, trial);
}

Result<void> check_committable(const GitCaller& caller, const std::string& root, const std::string& folder,
                               Phrase marked) {
    const auto unmerged = TRY(unmerged_files(caller, root));
    const std::string merging = TRY(path_in_git(caller, root, "MERGE_MSG"));
    for (const auto& [path, both] : unmerged) {
        const auto text = read_file(join_path(root, path), kMostMarkedBytes);
        if (!text) continue;
        if (has_conflict_markers(*text)) return refuse(translate(marked, {{"file", printable(path)}}));
        // Git can't mark a conflict there: nobody has decided it who hasn't touched the file.
        if ((!both || text->contains('\0')) && !is_younger(join_path(root, path), merging))
            return refuse(translate("{file} is still in conflict. Choose its version, and run git add.",
                                    {{"file", printable(path)}}));
    }
    const StatusEntries status = TRY(status_entries(caller, folder, {"--untracked-files=all", "--", "."}));
    for (const std::string& path : status.changed)
        if (path.ends_with('/'))
            return refuse(
                translate("{file} is a Git repository of its own: its files would be left out. "
                          "Remove the .git folder in it, or have Git ignore it.",
                          {{"file", printable(path)}}));
    return {};
}

Result<void> commit_worktree_changes(const GitCaller& caller, const std::string& root,
                                     std::string_view title) {
    TRY(check_committable(caller, root, root, "{file} still has conflict markers in the worktree."_t));
    TRY(worktree_git_stdout(caller, root, {"add", "-A"}));
    const GitOutput staged = TRY(run_worktree_git(caller, root, {"diff", "--cached", "--quiet"}));
    if (staged.code != 0 && staged.code != 1) return git_failure(staged);
    if (staged.code == 0) {
        const bool is_merging = TRY(git_path_exists(caller, root, "MERGE_HEAD"));
        if (!is_merging) return {};
    }
    TRY(worktree_git_stdout(caller, root, {"commit", "-m", commit_message(title)}));
    return {};
}

Result<Paths> main_folder_conflicts(const GitCaller& caller, const std::string& folder,
                                    const Paths& incoming) {
    StatusEntries status = TRY(status_entries(caller, folder, {"--untracked-files=all"}));
    Paths unseen = TRY(unseen_changes(caller, folder));  // a merge that fails on them takes them away
    std::ranges::move(unseen, std::back_inserter(status.changed));
    const std::string tree =
        TRY(worktree_git_stdout(caller, folder, {"ls-tree", "-r", "--name-only", "-z", "HEAD"}));
    std::unordered_set<std::string_view> tracked;
    for (std::string_view path : split(tree, '\0')) tracked.insert(bare(path));

    std::map<std::string_view, const std::string*> changed;
    for (const std::string& entry : status.changed) changed.emplace(bare(entry), &entry);
    // The changed entry that is this path, lies above it or in it.
    auto changed_at = [&](std::string_view path) {
        for (size_t end = path.find('/');; end = path.find('/', end + 1)) {
            const auto entry = changed.find(path.substr(0, end));
            if (entry != changed.end()) return entry;
            if (end == path.npos) break;
        }
        const std::string inside = std::string(path) + '/';
        const auto next = changed.lower_bound(inside);
        return next != changed.end() && next->first.starts_with(inside) ? next : changed.end();
    };

    Paths found;
    for (const std::string& given : incoming) {
        const std::string_view path = bare(given);
        if (const auto entry = changed_at(path); entry != changed.end()) {
            found.push_back(*entry->second);
        } else if (!tracked.contains(path)) {
            const std::string_view there = untracked_at(folder, path);
            if (!there.empty() && !tracked.contains(there)) found.emplace_back(there);
        }
    }
    sort_once(found);
    return found;
}

Result<bool> settle_merge(const GitCaller& caller, const WorktreeRecord& record, bool is_locked_by_dead) {
    if (is_locked_by_dead) TRY(remove_lock(caller, record.repo));
    const std::string base = "refs/heads/" + record.base, branch = "refs/heads/" + record.branch;
    const std::string file = TRY(path_in_git(caller, record.repo, "MERGE_HEAD"));
    const auto merging = read_file(file, 4096);
    const auto tip = worktree_git_text(caller, record.repo, {"rev-parse", "--verify", "--quiet", branch});
    if (merging && tip && trim(*merging) == *tip) {
        // Git writes this file behind all others: a younger one is somebody's work.
        const Paths files = TRY(list_paths(caller, record.repo, {"diff", "--name-only", "-z", "HEAD"}));
        const bool is_touched = std::ranges::any_of(
            files, [&](const std::string& path) { return is_younger(join_path(record.repo, path), file); });
        if (!is_touched) TRY(abort_merge(caller, record.repo));
    }
    const bool is_merged = TRY(is_ancestor(caller, record.repo, branch, base));
    if (is_merged) (void)move_merged_submodules(caller, record.repo, record.root);
    if (!is_locked_by_dead || is_merged || merging || current_branch(caller, record.repo) != record.base)
        return is_merged;
    Trial trial = TRY(try_merge(caller, record.repo, base, branch));
    if (trial.outcome.kind != MergeOutcome::Kind::merged) return false;
    const Paths staged = TRY(staged_files(caller, record.repo));
    trial.was_staged = std::ranges::any_of(
        staged, [&](const std::string& path) { return !contains(trial.outcome.files, path); });
    TRY(take_back(caller, record.repo, trial, {}));
    return false;
}

}  // namespace zelk::app
