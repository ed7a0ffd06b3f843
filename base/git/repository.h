#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::git {

// A git repository as its files tell it. Nothing here runs git: what a repository's settings would start is
// never started.
struct Repository {
    std::string work_tree;
    std::string git_dir;     // of this work tree
    std::string common_dir;  // shared by all work trees; mostly the same
    std::string prefix;      // where the search for it began, relative to the work tree
};

// The repository that holds the folder. What git would not take for one isn't one here either.
std::optional<Repository> find_repository(const std::string& folder);
// Whether that is heard which lies above the folder. As git has it, another user's isn't, unless the person's
// settings name it: anybody can put one into /tmp.
bool counts_above(const Repository& repository, const std::string& folder);
// The one whose work tree begins in this very folder.
std::optional<Repository> repository_at(const std::string& folder);

// Whether the folder is one of git's own, as ".git" is, or a bare repository.
bool is_git_folder(const std::string& folder);

// A file of git's, whole: nothing when it is missing, "too_large" above the limit. The path is taken from the
// open folder.
Result<std::optional<std::string>> read_git_file(int folder, const std::string& path, size_t max_bytes,
                                                 bool follow_link = true);

}  // namespace zelk::git
