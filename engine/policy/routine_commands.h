#pragma once
#include <string_view>

namespace zelk::policy {

// Commands of everyday development that run unasked in auto mode: versions, `which`, the project's own
// install, test and run commands, what git shows and fetches.
enum class Routine {
    no,
    yes,
    unless_git_starts_programs  // that the repository's configuration names
};
Routine routine_command(std::string_view command);

}  // namespace zelk::policy
