#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/git/repository.h"
#include "base/process/child.h"

namespace zelk::git {

// Stands for the one that the system installed, never one of the PATH; tests pass another.
inline constexpr std::string_view kGit = "/usr/bin/git";

// `git WORDS`, for what no person typed: it starts nothing that a repository or a setting names, asks nobody,
// fetches nothing and locks nothing. Only for commands that read. NotRepository, GitMissing, GitTooOld,
// Timeout, Cancelled; UnsafeGit: another command, a folder that is itself a git folder, or a name that can't
// be turned off; where people can mend it, with a sentence. To be run at once: what the repository names may
// change.
Result<Command> closed_git(const std::string& folder, std::vector<std::string> words, const Cancel& cancel,
                           std::string_view program = kGit);

// Whether these are words for closed_git().
bool only_reads(const std::vector<std::string>& words);

// Each file that is tracked there, as `git ls-files --stage -z` says it: for an index that our readers
// refuse.
Result<std::string> ask_tracked(const std::string& work_tree, Deadline deadline, const Cancel& cancel,
                                std::string_view program);

// The git on the PATH, with the person's hooks, filters and signing: only for what a person asked for, or to
// finish that. They have no terminal to ask on, where nobody would answer.
Command persons_git(const std::string& folder, std::vector<std::string> words);

// Clones and fetches from a stranger: by the person's ssh, proxies and credential helpers, over https, ssh or
// file. It asks nobody, and starts no hooks and no submodules. What checks files out starts the person's
// filters unless the repository turns them off: fetch_tree (base/git/fetch_tree.h) does all of it.
Command fetching_git(const std::string& folder, std::vector<std::string> words);

struct KnownRepository {
    Repository repository;  // with the work tree that git sees: core.worktree may lead elsewhere. None: empty
    bool is_own{};          // its git folder lies in the work tree, or knows it
    bool is_moved{};        // by core.worktree: what git sees isn't the folder that holds `.git`
    bool fetch_is_unsafe{};            // for what it says itself, also under fetching_git
    std::vector<std::string> remotes;  // that have an address
};
// Asks git once, and again when a file has changed that the answer came from. The same errors.
Result<KnownRepository> know_repository(const std::string& folder, const Cancel& cancel,
                                        std::string_view program = kGit);

}  // namespace zelk::git
