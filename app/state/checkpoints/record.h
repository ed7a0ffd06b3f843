#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

// What a turn did to the files of its folder, and what is needed to take that back.
namespace zelk::app {

// Why files could not be saved.
enum class CaptureProblem : uint8_t { no_git, home_folder, too_large, slow, failed };

struct EntryState {
    std::string mode, id;  // as git names them: "100644", and the content's object in the store
    bool operator==(const EntryState&) const = default;
};
struct FileChange {
    std::string path;                         // from the work tree on
    std::optional<EntryState> before, after;  // none: there is no such file
};

struct CheckpointRecord {
    std::string id;      // names what the store keeps of the turn
    uint64_t ord{};      // the turn's number in its thread
    std::string prompt;  // by which it is found again in a transcript
    std::string root;    // the work tree
    std::string store;   // where its files are kept
    std::vector<FileChange> changes;
    std::vector<std::string> shared;  // paths that may be another task's work
    uint64_t skipped{};               // large files that changed too
    std::optional<CaptureProblem> why;
    std::optional<std::vector<FileChange>> undone;  // what the undo put there, and what it replaced
    std::vector<std::string> told;                  // undone files that the agent knows of
    std::vector<std::string> private_files;         // changed ones that only their owner may read
};
using CheckpointRecords = std::map<uint64_t, CheckpointRecord>;  // by `ord`

std::string checkpoints_root();

// Those of a thread whose files are still kept. None when they can't be read.
CheckpointRecords load_checkpoint_records(std::string_view thread);

// Reads, changes and writes them, alone among all windows. The newest 200 stay.
Result<void> change_checkpoint_records(std::string_view thread,
                                       const std::function<void(CheckpointRecords&)>& change);
void remove_checkpoint_records(std::string_view thread);
Result<void> store_checkpoint_record(std::string_view thread, const CheckpointRecord& record);

}  // namespace zelk::app
