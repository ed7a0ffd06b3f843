#pragma once
#include <string>
#include <string_view>

namespace zelk::background {

// The one form by which two folders are the same project; never shown. Empty: no project.
std::string project_key(std::string_view path);

// The project that work in the folder belongs to: that of a task in a worktree of its own is the one which
// the worktree was made for. `worktrees`: the preference of that name.
std::string project_of_folder(std::string_view worktrees, std::string_view folder);

}  // namespace zelk::background
