#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "base/text/text_store.h"

namespace zelk::workspace {

struct WalkOptions {
    size_t max_files = 100'000;
    size_t max_path_bytes = 2048;  // longer ones are left out and counted
    bool hidden_folders = true;    // those that begin with a dot; hidden files always count
    Deadline deadline;
};

struct WalkedFile {
    std::string_view path;  // relative to the root
    bool is_link{};         // never followed
};

// The files of a project: what git tracks or would track. Outside a repository everything but what builds
// and package managers leave behind.
struct WalkResult {
    std::vector<WalkedFile> files;          // in the order of their paths' bytes
    std::vector<std::string_view> skipped;  // paths passed over for their names, outside a repository
    size_t too_long = 0;
    bool in_repository{};
    bool incomplete{};  // folders or files of git's could not be read
    bool truncated{};   // there are more than max_files
    std::vector<TextStore> texts;
};

// Reads the folders with all processors. Fails with RootUnavailable or Cancelled.
Result<WalkResult> walk_workspace(const std::string& root, const WalkOptions& options = {},
                                  const Cancel& cancel = Cancel::never());

}  // namespace zelk::workspace
