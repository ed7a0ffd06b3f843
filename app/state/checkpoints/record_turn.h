#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/state/checkpoints/record.h"
#include "app/state/checkpoints/store.h"
#include "engine/sessions/working_folders.h"

// The two looks at a folder, before and after a turn, which tell what the turn did. Both run git: never on
// the UI thread.
namespace zelk::app {

struct TurnStartCapture {
    std::string id;
    int64_t clock_ms{};  // by how much the wall's clock is ahead of the monotonic one
    CheckpointStore store;
    WorkTreeCapture capture;
};
Captured<TurnStartCapture> record_turn_start(const std::string& folder, const Cancel& cancel);

struct TurnEndRequest {
    std::string folder, thread, prompt;
    uint64_t ord{};
    std::shared_ptr<sessions::BusyFolder> busy;  // knows whether another task worked there too
    std::vector<std::string> reported_paths;     // what the turn's own tools changed
};
// Keeps both sides of what has changed. Nothing when there is nothing to tell.
std::optional<CheckpointRecord> record_turn_end(const TurnEndRequest& request,
                                                const Captured<TurnStartCapture>& start,
                                                const Cancel& cancel);

}  // namespace zelk::app
