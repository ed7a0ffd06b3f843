#pragma once
#include <chrono>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::git {

// Fetches the newest files of a stranger's repository, or those of a branch, tag or commit (40 digits), into
// the new folder `target`, without their history and without `.git`. Runs nothing that came along. Answers
// the commit. Nothing is left after an error: Timeout (a minute is all that it gets), Cancelled, GitMissing,
// GitSignalled, GitOutputTooLarge (also for files of more than a gigabyte), GitBadCommit; GitFailed, with the
// first line that git said.
Result<std::string> fetch_tree(const std::string& address, const std::optional<std::string>& ref,
                               const std::string& target, const Cancel& cancel,
                               std::chrono::milliseconds time = std::chrono::seconds(60));

}  // namespace zelk::git
