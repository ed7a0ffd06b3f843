#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "base/sync/deadline.h"
#include "base/text/interface_language.h"

// What the worktrees ask git, and how. All of it blocks. Errors carry a sentence for people, mostly git's
// own.
namespace zelk::app {

struct GitCaller {
    // What a person began runs their hooks, filters and merge drivers, until the deadline if it has one. What
    // the window asks by itself starts nothing that a repository names.
    bool is_person{};
    Cancel cancel;
    Deadline deadline{};
};

struct GitOutput {
    std::string out, err;
    int code{};  // -1: ended by a signal
};
using GitWords = std::vector<std::string>;

Result<GitOutput> run_worktree_git(const GitCaller& caller, const std::string& folder, GitWords words,
                                   std::string_view input = {});
// Also goes on where nobody waits any more: what changes a person's folder is never left half way.
Result<GitOutput> run_to_the_end(const GitCaller& caller, const std::string& folder, GitWords words);
// Its output, where it ended well.
Result<std::string> worktree_git_stdout(const GitCaller& caller, const std::string& folder, GitWords words,
                                        std::string_view input = {});
Result<std::string> worktree_git_text(const GitCaller& caller, const std::string& folder, GitWords words);

// What git, or a hook of the person's, said went wrong, in ten lines at most.
std::string git_failure_message(const GitOutput& output,
                                std::string_view otherwise = "Git stopped without saying why.");
std::unexpected<Error> git_failure(const GitOutput& output);
std::vector<std::string> split_nul_list(std::string_view text);

std::string current_branch(const GitCaller& caller, const std::string& folder);  // empty: none
// Of a file in git's own folder, such as MERGE_HEAD.
Result<std::string> path_in_git(const GitCaller& caller, const std::string& folder, const std::string& name);
Result<bool> git_path_exists(const GitCaller& caller, const std::string& folder, const std::string& name);
Result<bool> ref_exists(const GitCaller& caller, const std::string& folder, const std::string& ref);
Result<bool> is_ancestor(const GitCaller& caller, const std::string& folder, const std::string& old,
                         const std::string& young);
Result<uint64_t> count_commits(const GitCaller& caller, const std::string& folder, GitWords revisions);

struct StatusEntries {
    std::vector<std::string> changed, ignored;  // as git writes them, folders with a slash at their end
};
Result<StatusEntries> status_entries(const GitCaller& caller, const std::string& folder, GitWords more = {});

// Changed files of which git was told to take no notice.
Result<std::vector<std::string>> unseen_changes(const GitCaller& caller, const std::string& folder);

struct Submodule {
    std::string path, commit;  // that it is to be at
};
Result<std::vector<Submodule>> list_submodules(const GitCaller& caller, const std::string& folder);

// Whether git still takes the folder for the work tree that it was made as.
Result<void> check_worktree_connected(const GitCaller& caller, const std::string& root);

// What is in the way of a worktree, and where nothing is, what it would begin from.
enum class WorktreeBlock : uint8_t { not_repository, no_commit, detached_head, folder_not_committed };
struct RepositoryInfo {
    std::string toplevel;
    std::string prefix;  // the folder in it
    std::string head, branch;
    bool has_gitmodules{};
};
using RepositoryState = std::variant<WorktreeBlock, RepositoryInfo>;
Result<RepositoryState> inspect_repository(const std::string& folder, const Cancel& cancel);
Phrase words_of(WorktreeBlock block);

// "Fix the login page!" is "fix-the-login-page"; whole words, as far as they fit.
std::string worktree_slug(std::string_view text, size_t most);

}  // namespace zelk::app
