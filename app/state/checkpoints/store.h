#pragma once
#include <expected>
#include <map>
#include <string>
#include <vector>

#include "app/state/checkpoints/record.h"
#include "base/files/file_stamp.h"
#include "base/git/private_store.h"

// Where the files of a project folder are kept: a private git repository beside the project's own, which also
// serves folders without git.
namespace zelk::app {

struct CheckpointStore {
    std::string work_tree;  // of the repository that holds the folder, else the folder itself
    std::string folder;     // without links
    std::string git_dir;    // the store
    std::optional<git::Repository> source;

    bool in_repo() const { return source.has_value(); }
};

template <typename T>
using Captured = std::expected<T, CaptureProblem>;

Captured<CheckpointStore> find_checkpoint_store(const std::string& folder, const Cancel& cancel);
// The name of the store for such a folder.
std::string checkpoint_store_name(const std::string& work_tree, const std::string& folder, bool in_repo);

Result<git::PrivateStore> open_checkpoint_store(const CheckpointStore& store, Deadline deadline,
                                                const Cancel& cancel);
// Of the store with that folder.
Result<std::string> work_tree_of(const std::string& git_dir);
CaptureProblem problem_of(const Error& error);

struct WorkTreeCapture {
    std::string tree;
    std::map<std::string, FileStamp> left_out;  // files that are too large, or can't be read
    std::vector<std::string> ignored;           // sorted; also folders, for all that is in them
    std::vector<std::string> private_files;     // sorted; only their owner may read them
};
Captured<WorkTreeCapture> capture_work_tree(const CheckpointStore& store, git::PrivateStore& files);

// Throws away what is older than a week, or more than a store may hold. The newest turn stays.
void tend_checkpoint_store(const CheckpointStore& store, const Cancel& cancel);

// All that was kept for a thread's turns.
void forget_checkpoints(const std::string& thread, const Cancel& cancel);

}  // namespace zelk::app
