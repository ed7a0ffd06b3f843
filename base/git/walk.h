#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "base/text/text_store.h"

namespace zelk::git {

struct WalkOptions {
    size_t max_files = 100'000;
    size_t max_path_bytes = 2048;  // longer ones are left out and counted
    bool hidden_folders = true;    // those that begin with a dot; hidden files always count
    bool stamps = false;           // also answer `folders` and `inputs`
    bool ignored = false;          // also answer `ignored`
    Deadline deadline;
};

// Some files of one folder. A project has a hundred thousand, and memory that is used for the first time is
// dear: so they are packed.
struct FileRun {
    std::string_view folder;  // relative to the root; ends with a slash, or is empty
    std::string_view names;   // each with a letter for its kind before it and a zero behind it
    size_t count{};
};

// Goes through them: for (WalkedFile file(runs); file.next();) use(file.path());
class WalkedFile {
public:
    explicit WalkedFile(std::span<const FileRun> runs) : runs_(runs) {}
    bool next();
    const std::string& path() const { return path_; }  // relative to the root

private:
    std::span<const FileRun> runs_;
    std::string_view names_;
    std::string path_;
    size_t folder_size_ = 0;
};

// A folder that was read, as it was before. Times are nanoseconds.
struct FolderStamp {
    std::string_view path;  // relative to the root, with a slash behind it
    uint64_t inode{};
    int64_t modified{}, changed{};
    bool operator==(const FolderStamp&) const = default;
};

// The files of a project: what git tracks or would track. Outside a repository everything but what builds
// and package managers leave behind.
struct WalkResult {
    std::vector<FileRun> runs;                   // in the order of the paths' bytes
    size_t count = 0;                            // of files
    std::vector<std::string_view> skipped;       // paths passed over for their names, outside a repository
    std::vector<std::string_view> ignored;       // also other repositories, and folders that can't be read
    std::vector<std::string_view> repositories;  // the other ones: they have files of their own
    size_t too_long = 0;
    bool incomplete{};                     // folders or files of git's could not be read
    bool truncated{};                      // there are more than max_files
    std::vector<std::string_view> beyond;  // folders that hold the others, those nearest to the root first
    std::vector<TextStore> texts;

    // While they are as they were, another walk would find the same: the folders, and what says what counts.
    std::vector<FolderStamp> folders;
    std::vector<std::string> inputs;  // absolute paths, also of what isn't there
};

// Reads the folders with all processors. Fails with RootUnavailable or Cancelled.
Result<WalkResult> walk_workspace(const std::string& root, const WalkOptions& options = {},
                                  const Cancel& cancel = Cancel::never());

}  // namespace zelk::git
