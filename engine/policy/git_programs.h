#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/conversation/choices.h"

namespace zelk::policy {

inline constexpr std::string_view kGit = "/usr/bin/git";  // never one of the PATH

// The programs that git would start in a folder because a configuration names them.
struct GitPrograms {
    Texts off;                 // git's arguments that turn them off for status, diff and log
    bool repository_starts{};  // the repository itself names some, for whatever command
};
// Asks git, which starts nothing for that. Fails with UnsafeGit when git can't be asked, or a name is such
// that it can't be turned off.
Result<GitPrograms> git_programs(const std::string& folder, const Cancel& cancel);

}  // namespace zelk::policy
