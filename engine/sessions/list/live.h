#pragma once
#include "engine/sessions/list/pages.h"

namespace zelk::sessions {

struct LiveAgent {                  // a subagent, with its own
    std::string name, address, id;  // address: "SESSION/planner/tests"
    bool working{};
    std::vector<LiveAgent> agents;
};
// A session that a running process holds open.
struct LiveSession {
    CatalogEntry entry;
    std::optional<int64_t> pid;
    enum class State { working, unknown, idle } state = State::unknown;  // unknown: its log can't be read
    std::string model;                                                   // saved with it
    std::vector<LiveAgent> agents;
};
// Those that work first, then the last active. Never waits for the processes.
Result<std::vector<LiveSession>> live_sessions(SessionStore& store,
                                               const std::optional<std::string>& workspace);

}  // namespace zelk::sessions
