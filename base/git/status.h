#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/git/repository.h"

namespace zelk::git {

struct StatusEntry {
    std::string letters;   // of index and work tree: "M ", " D", "??" for a new file, "!!" for an ignored one
    std::string path;      // from the work tree on, a folder's with a slash behind it
    std::string old_path;  // what was renamed or copied; mostly empty
};

// What `git status --porcelain -z` wrote, whatever else it was asked. Where closed_git() ran it, with its
// repository: that git starts no filter, and takes files for changed that one has written, as large files
// that lie elsewhere. Those that look just as when a git with its filters last saw them are left out.
std::vector<StatusEntry> read_status(std::string_view output, const std::optional<Repository>& closed);

}  // namespace zelk::git
