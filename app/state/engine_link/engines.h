#pragma once
#include <memory>
#include <string>

#include "background/engine/connection.h"
#include "background/store/app_store.h"

namespace zelk::app {

// The engine processes of this window. Letting go of a connection never waits: its process is ended by a
// thread of its own.
class Engines {
public:
    Engines();
    ~Engines();  // stop_all

    // Starts an engine for work in the folder, and introduces the window to it. Blocks: not for the UI
    // thread. Cancelled after stop_all.
    Result<std::shared_ptr<background::EngineConnection>> start(const background::AppStore& store,
                                                                const std::string& folder,
                                                                background::EngineConnection::Events events,
                                                                const Cancel& cancel);
    // Until those that were let go of are gone: only then are their sessions free for another engine.
    void wait_for_endings(const Cancel& cancel);
    void stop_all();  // side by side; answers when none is left

private:
    struct State;
    const std::shared_ptr<State> state_;
};

}  // namespace zelk::app
