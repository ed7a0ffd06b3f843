#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/log/state.h"
#include "engine/sessions/store/store.h"

// The subagents of a stored session, by the names that their parents gave them.
namespace zelk::sessions {

struct StoredAgent {
    std::string name, id;  // id: its own session's
    bool working{}, closed{};
};
// In the order in which they came. Of one name only the last is there.
std::vector<StoredAgent> stored_agents(const SessionState& state);

inline constexpr size_t kDeepestAgent = 4;

// An agent's session by its address: "ID/planner/tests". The error's text is for people, its names from
// outside are escaped: InvalidSessionId, InvalidAgentAddress, AgentNotFound, and those of open_log.
Result<std::string> session_of_agent(SessionStore& store, std::string_view address);

}  // namespace zelk::sessions
