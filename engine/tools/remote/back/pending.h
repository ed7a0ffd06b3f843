#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/files/folder.h"

namespace zelk::tools::remote {

// How files stood here when a run began.
struct Baseline {
    struct File {
        uint64_t size = 0;
        int64_t mtime_ns = 0;
        bool operator==(const File&) const = default;
    };
    std::map<std::string, File, std::less<>> files;
};

// A run whose changes haven't all come back. Its record is there before its command is sent: whatever ends
// us, a later run knows where to look on.
struct PendingRun {
    std::string id;  // 16 hexadecimal digits; it marks the files in the sandbox that are newer
    int64_t started_ms = 0;
    std::optional<Baseline> baseline;  // of what always comes back; none: the command didn't end by itself
};
// `safe`: also from a power failure, which takes a while.
Result<void> write_pending_run(const Folder& state, const PendingRun& run, bool safe);
Result<std::vector<PendingRun>> load_pending_runs(const Folder& state);  // the oldest first
Result<void> remove_pending_run(const Folder& state, std::string_view id);
Result<uint64_t> drop_pending_runs(const Folder& state);  // how many there were

}  // namespace zelk::tools::remote
