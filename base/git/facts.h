#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/sync/deadline.h"

namespace zelk::git {

struct GitHubRepository {
    std::string full_name, name;  // "owner/name", "name"
};

// What is told of a folder's repository in passing. What can't be found out in time is left out.
struct GitFacts {
    std::optional<std::string> branch;  // "detached:1234abcd…" without one
    bool dirty = false;                 // known to differ from what is committed; false: not known
    std::optional<GitHubRepository> github;
};

inline constexpr std::string_view kGitHubHost = "github.com";

// As GitFacts has it, also from within the repository: `folder` may lie anywhere in it.
std::optional<std::string> current_branch(const std::string& folder);

// Reads only git's own small files, so that a request never waits for a large repository.
GitFacts collect_git_facts(const std::string& workspace_root, Deadline deadline = Deadline::in_ms(50));

}  // namespace zelk::git
