#pragma once
#include <string>
#include <vector>

#include "engine/tools/search/folder_files.h"
#include "engine/tools/search/line_scan.h"

namespace zelk::tools {

inline constexpr size_t kMaxCollected = 2000;

struct GrepQuery {
    SearchScope scope;
    std::string pattern;
    bool ignore_case{};
    bool only_count{};
};
struct GrepFound {
    struct File {
        std::string path;  // absolute
        FoundLines found;
    };
    std::vector<File> files;  // those with lines, in the order of their paths
    uint64_t lines{};
    bool capped{};  // kMaxCollected lines were reached; there may be more
    git::WalkResult candidates;
    uint64_t held_back{};  // files that may not be read unasked
};

// The lines that hold the text, in the files of the project below a folder. The same whatever
// the number of processors.
Result<GrepFound> grep_folder(const GrepQuery& query, const Cancel& cancel);
Result<GrepFound> grep_file(const GrepQuery& query);

}  // namespace zelk::tools
