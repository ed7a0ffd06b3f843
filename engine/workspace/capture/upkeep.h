#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/git/run.h"
#include "base/sync/cancel.h"
#include "engine/workspace/capture/result.h"

namespace zelk::workspace {

struct CaptureLimits {
    uint64_t bytes = uint64_t{5} << 30;   // of all captures
    uint64_t target = uint64_t{4} << 30;  // what is left when there were more
    size_t loose_objects = 1024;          // in one store, before they are packed
};

// What upkeep asks about a session, by its key (session_key).
struct CaptureOwners {
    std::function<bool(std::string_view key)> exists;  // no: its captures go first
    std::function<bool(std::string_view key)> in_use;  // yes: they stay
};

// Keeps what all captures take within its limits: packs stores with many small files, and where there is too
// much, takes away the captures of whole sessions, the oldest first. One for the process; works on a thread
// of its own, which ends when nothing is left to do.
class CaptureUpkeep {
public:
    // `owners` is asked only when something must go, on that thread.
    explicit CaptureUpkeep(std::function<CaptureOwners()> owners, CaptureLimits limits);
    ~CaptureUpkeep();  // stops it

    // Why no capture can be made now; starts the work where it is due.
    std::optional<std::pair<CaptureStatus, CaptureReason>> refusal();
    void wait();  // until it has ended

private:
    struct State;
    std::unique_ptr<State> state_;
};

// The captures of each source session also belong to the new one that was forked from it.
struct ForkedSession {
    std::string id, source;
};
void share_captures(const std::vector<ForkedSession>& forked, const Cancel& cancel);

}  // namespace zelk::workspace
