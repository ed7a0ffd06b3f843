#pragma once
#include <string>

#include "engine/agent/calls/call.h"

namespace zelk::agent {

// What the user's hooks say about a call, and what follows from it.

// Before it is judged: it may end here, or get other arguments; `hooks_say` is for its judge.
struct CallOrders {
    bool new_arguments{};
    std::optional<std::string> ends_turn;  // why the turn ends after this answer's calls
};
CallOrders ask_before_call(RunningTurn& turn, PendingCall& pending);

}  // namespace zelk::agent
