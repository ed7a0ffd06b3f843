#pragma once
#include <string>
#include <vector>

#include "app/state/git/git_status.h"
#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::app {

// What git writes to that question, which starts nothing that the folder names; nothing when it can't or
// won't. Only for commands that read.
std::string ask_git(const std::string& folder, std::vector<std::string> words, const Cancel& cancel);

// What git says of the folder. Where it says nothing, as outside of repositories, neither does this. Starts
// nothing that the folder names. Timeout is the only error.
Result<GitStatus> read_git_status(const std::string& folder, const Cancel& cancel);

// Goes over to a branch, or begins one. The error's text is git's first word on what is wrong. One that is
// checked out in another worktree is refused unless both may `share` it.
Result<void> switch_branch(const std::string& folder, const std::string& branch, bool share,
                           const Cancel& cancel);
Result<void> create_branch(const std::string& folder, const std::string& branch, const Cancel& cancel);

// Commits what a person has seen in that list, with their hooks and signature. Git's first words on it. Where
// the folder differs from the list by now, or a conflict isn't resolved, nothing is staged. The error's text
// says what is wrong.
Result<std::string> commit_all(const std::string& folder, const GitStatus& shown, const std::string& message,
                               const Cancel& cancel);

}  // namespace zelk::app
