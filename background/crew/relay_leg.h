#pragma once
#include <functional>
#include <string>

#include "background/crew/folder_claims.h"
#include "background/crew/relay.h"

namespace zelk::background {

struct LegWatcher {  // called from other threads
    std::function<void(bool waits)> waits_for_folder = {};
    std::function<void(const ToolActivity&)> activity = {};
};

// Runs the relay's step to its end: the mate in its folder, with the baton. Blocks. `usual_model` is that of
// mates who have none of their own.
RelayLeg run_relay_leg(const CrewRelay& relay, const std::string& usual_model, const AppStore& store,
                       FolderClaims& claims, const Cancel& stop, const LegWatcher& watcher = {});

}  // namespace zelk::background
