#pragma once
#include <string>
#include <string_view>

#include "background/store/app_store.h"

namespace zelk::background {

std::string_view folder_name(std::string_view path);  // the last one in it; empty for "/" and ".."

// The one form by which two folders are the same project; never shown. Empty: no project.
std::string project_key(std::string_view path);

// The project that work in the folder belongs to: that of a task in a worktree of its own is the one which
// the worktree was made for. `worktrees`: the preference of that name.
std::string project_of_folder(std::string_view worktrees, std::string_view folder);

// The name that a person gave it, else that of its folder. A worktree's own name says nothing.
std::string project_display_name(const AppStore& store, std::string_view folder);

}  // namespace zelk::background
