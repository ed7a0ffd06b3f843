#pragma once
#include <string>
#include <vector>

#include "app/git/git_status.h"
#include "base/process/child.h"

namespace zelk::app {

// One question to git about a folder, with its words: `git -C folder …`. It asks for no password and no page,
// and takes no lock that a person's own git would wait for.
Result<RunResult> run_git(const std::string& folder, std::vector<std::string> words, const Cancel& cancel);

// What git says of the folder. Where it says nothing, as outside of repositories, neither does this.
GitStatus read_git_status(const std::string& folder, const Cancel& cancel);

// Goes over to a branch, or begins one. The error's text is git's first word on what is wrong.
Result<void> switch_branch(const std::string& folder, const std::string& branch, const Cancel& cancel);
Result<void> create_branch(const std::string& folder, const std::string& branch, const Cancel& cancel);

}  // namespace zelk::app
