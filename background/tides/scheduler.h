#pragma once
#include <mutex>
#include <optional>

#include "background/store/app_store.h"
#include "base/process/child.h"
#include "base/sync/cancel.h"

namespace zelk::background {

// Runs each tide when it is due, until `stop`: one process of the user's at a time. When another one does it
// already, the window's own scheduler waits for its place, and any other answers at once.
void serve_tides(AppStore& store, bool with_window, const Cancel& stop);

// The window's scheduler, which ends with it: started where there are tides and it doesn't run.
class TidesServer {
public:
    void ensure(const AppStore& store);  // blocks for a moment; any thread

private:
    std::mutex mutex_;
    std::optional<Child> child_;
};

}  // namespace zelk::background
