#pragma once
#include <string_view>

namespace zelk::policy {

// Whether something else will run, or trust, what is written there: git's hooks, the shell's start-up files,
// SSH's keys, programs started at login, a project's hooks. No file tool writes there without being looked
// at.
bool is_protected_place(std::string_view path);

}  // namespace zelk::policy
