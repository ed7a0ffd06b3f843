#include "app/state/worktrees/merge.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <unordered_set>

#include "app/state/thread_title.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"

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

Result<Paths> unmerged_files(const GitCaller& caller, const std::string& folder) {
    Paths files = TRY(list_paths(caller, folder, {"diff", "--name-only", "--diff-filter=U", "-z"}));
    sort_once(files);
    return files;
}

// What the merge would write, or where it would conflict. Nothing is touched for it. An older git can't tell
// the latter: there the merge itself does.
Result<MergeOutcome> try_merge(const GitCaller& caller, const std::string& repo, const std::string& base,
                               const std::string& branch) {
    const GitOutput trial = TRY(run_worktree_git(
        caller, repo, {"merge-tree", "--write-tree", "--name-only", "--no-messages", "-z", base, branch}));
    if (trial.code != 0 && trial.code != 1) {
        Paths files = TRY(
            list_paths(caller, repo, {"diff", "--no-renames", "--name-only", "-z", base + "..." + branch}));
        return MergeOutcome{MergeOutcome::Kind::merged, std::move(files)};
    }
    Paths parts = split_nul_list(trial.out);
    if (parts.empty()) return git_failure(trial);
    const std::string tree = parts.front();
    parts.erase(parts.begin());
    if (trial.code == 1) {
        sort_once(parts);
        return MergeOutcome{MergeOutcome::Kind::conflicts, std::move(parts)};
    }
    Paths files =
        TRY(list_paths(caller, repo, {"diff-tree", "-r", "--no-renames", "--name-only", "-z", base, tree}));
    return MergeOutcome{MergeOutcome::Kind::merged, std::move(files)};
}

Result<MergeOutcome> merge_now(const GitCaller& caller, const WorktreeRecord& record) {
    const GitOutput merge = TRY(run_to_the_end(caller, record.repo,
                                               {"-c", "merge.autoStash=false", "merge", "--ff", "--commit",
                                                "--no-squash", "--no-edit", record.branch}));
    if (merge.code == 0) return MergeOutcome{MergeOutcome::Kind::merged};
    const bool has_begun = TRY(git_path_exists(caller, record.repo, "MERGE_HEAD"));
    if (!has_begun) return git_failure(merge);
    Paths files = TRY(unmerged_files(caller, record.repo));
    const GitOutput abort = TRY(run_to_the_end(caller, record.repo, {"merge", "--abort"}));
    if (abort.code != 0) return git_failure(abort);
    if (files.empty()) return git_failure(merge);  // a hook said no
    return MergeOutcome{MergeOutcome::Kind::conflicts, std::move(files)};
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
    TRY(commit_worktree_changes(caller, record.root, title));

    const std::string base = "refs/heads/" + record.base, branch = "refs/heads/" + record.branch;
    const uint64_t commits = TRY(count_commits(caller, record.repo, {branch, "--not", base}));
    if (commits == 0) return MergeOutcome{MergeOutcome::Kind::already_merged};
    const MergeOutcome trial = TRY(try_merge(caller, record.repo, base, branch));
    if (trial.kind == MergeOutcome::Kind::conflicts) return trial;
    Paths in_the_way = TRY(main_folder_conflicts(caller, record.repo, trial.files));
    if (!in_the_way.empty())
        return MergeOutcome{MergeOutcome::Kind::main_folder_dirty, std::move(in_the_way)};
    const bool is_forward = TRY(is_ancestor(caller, record.repo, base, branch));
    if (!is_forward) {
        const std::string staged =
            TRY(worktree_git_stdout(caller, record.repo, {"diff", "--cached", "--name-only", "-z"}));
        if (!staged.empty())
            return refuse(
                translate("The main folder has staged changes. Commit or unstage them, then merge."));
    }
    return merge_now(caller, record);
}

Result<std::string> find_conflict_markers(const GitCaller& caller, const std::string& root) {
    const Paths unmerged = TRY(unmerged_files(caller, root));
    for (const std::string& path : unmerged) {
        const auto text = read_file(join_path(root, path), kMostMarkedBytes);
        if (text && has_conflict_markers(*text)) return path;
    }
    return std::string();
}

Result<void> commit_worktree_changes(const GitCaller& caller, const std::string& root,
                                     std::string_view title) {
    const std::string marked = TRY(find_conflict_markers(caller, root));
    if (!marked.empty())
        return refuse(
            translate("{file} still has conflict markers in the worktree.", {{"file", printable(marked)}}));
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
    const StatusEntries status = TRY(status_entries(caller, folder, {"--untracked-files=all"}));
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

Result<bool> settle_merge(const GitCaller& caller, const WorktreeRecord& record) {
    const std::string base = "refs/heads/" + record.base, branch = "refs/heads/" + record.branch;
    const std::string file = TRY(worktree_git_text(
        caller, record.repo, {"rev-parse", "--path-format=absolute", "--git-path", "MERGE_HEAD"}));
    const auto merging = read_file(file, 4096);
    const auto tip = worktree_git_text(caller, record.repo, {"rev-parse", "--verify", "--quiet", branch});
    struct stat begun{};
    if (merging && tip && trim(*merging) == *tip && ::stat(file.c_str(), &begun) == 0) {
        // Git writes this file behind all others: a younger one is somebody's work.
        const Paths files = TRY(list_paths(caller, record.repo, {"diff", "--name-only", "-z", "HEAD"}));
        const bool is_touched = std::ranges::any_of(files, [&](const std::string& path) {
            struct stat status{};
            return ::lstat(join_path(record.repo, path).c_str(), &status) == 0 &&
                   std::pair(status.st_mtim.tv_sec, status.st_mtim.tv_nsec) >
                       std::pair(begun.st_mtim.tv_sec, begun.st_mtim.tv_nsec);
        });
        if (!is_touched) TRY(run_to_the_end(caller, record.repo, {"merge", "--abort"}));
    }
    return is_ancestor(caller, record.repo, branch, base);
}

}  // namespace zelk::app
