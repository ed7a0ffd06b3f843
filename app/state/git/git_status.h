#pragma once
#include <cstdint>
#include <string>
#include <unordered_set>
#include <vector>

namespace zelk::app {

struct ChangedFile {
    std::string path;    // from the folder on; of a renamed one, the new path
    std::string status;  // git's letters: "M", "A", "??"…
    uint64_t added = 0, removed = 0;
};
struct GitStatus {
    std::vector<ChangedFile> files;
    std::unordered_set<std::string> unlisted;  // changed files that are too many to show, and their lines
    uint64_t unlisted_added = 0, unlisted_removed = 0;
    bool has_more_lines = false;  // added, in new files too large to be counted
    std::string branch;           // empty: none
    std::vector<std::string> branches;
};

}  // namespace zelk::app
