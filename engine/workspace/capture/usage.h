#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/files/folder.h"
#include "base/sync/deadline.h"

namespace zelk::workspace {

// What the captures take on the disk, by files of whole 4 KiB, as the file `usage` beside them keeps it. So
// nobody walks through all stores at each turn.
struct StoreUsage {
    std::string id;  // its folder's name
    uint64_t bytes{};
    int64_t measured_at{};
    uint64_t fingerprint{};  // of its objects; 0: they change just now
};
struct CaptureUsage {
    uint64_t bytes{};  // with what lies outside of the stores
    int64_t pruned_at{};
    std::vector<StoreUsage> stores;  // by their ids
};

// Nothing when the file is missing or damaged.
std::optional<CaptureUsage> read_usage(const Folder& captures);
void write_usage(const Folder& captures, const CaptureUsage& usage);  // pruned_at never goes back

struct MeasuredUsage {
    CaptureUsage usage;
    std::vector<std::string> recounted;  // stores that had changed
    bool changed{};                      // against `before`
};
// Counts the stores anew that may have changed. Nothing when the time runs out.
std::optional<MeasuredUsage> measure_usage(const Folder& captures, const std::optional<CaptureUsage>& before,
                                           Deadline deadline);

// At most `limit` of the store's objects that lie in files of their own.
size_t count_loose_objects(const Folder& store, size_t limit);

}  // namespace zelk::workspace
