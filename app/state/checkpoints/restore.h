#pragma once
#include <string>
#include <variant>
#include <vector>

#include "app/state/checkpoints/record.h"
#include "base/sync/cancel.h"

namespace zelk::app {

enum class RestoreMode : uint8_t {
    check,            // what has changed since is named, and nothing is done
    keep_changed,     // what has changed since stays
    replace_changed,  // what has changed since is saved for the redo, and replaced
};

struct Restored {
    size_t kept{};                    // files that stayed as they were
    std::vector<std::string> failed;  // paths
    CheckpointRecord record;          // as it is now
};
struct ChangedFiles {
    std::vector<std::string> changed, shared;  // since the turn; perhaps by another task
};
enum class NotRestored { expired, folder_unavailable };
struct RestoreRuns {};
// What is to be said of a turn's undo: that it runs, what stood in its way, or a sentence.
using RestoreState = std::variant<RestoreRuns, ChangedFiles, std::string>;
using RestoreOutcome = std::variant<Restored, ChangedFiles, NotRestored>;

// Takes back what the turn did to the files, or puts it there again when that was done. Runs git.
RestoreOutcome restore_turn_files(const std::string& thread, CheckpointRecord record, RestoreMode mode,
                                  const Cancel& cancel);

}  // namespace zelk::app
