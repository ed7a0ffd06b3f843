#pragma once
#include "engine/agent/host.h"
#include "engine/tui/app/turn_worker.h"

namespace zelk::tui {

// What works for an agent on threads of its own: its turns, and the session that they write to. Ending it may
// take a while: whoever does that is no loop.
struct AgentWork {
    explicit AgentWork(agent::AgentSession opened) : session(std::move(opened)) {}

    // Cancels what runs and gives the session back. A turn that goes on all the same is noted as closed.
    Result<void> end();

    agent::AgentSession session;
    TurnWorker worker{session};
};

}  // namespace zelk::tui
