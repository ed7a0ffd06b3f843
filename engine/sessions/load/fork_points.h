#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/message.h"
#include "engine/sessions/store/fork.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// A prompt that a new session can begin before.
struct ForkPoint {
    conversation::UserContent prompt;
    uint64_t last_turn{};  // that the new one takes over; 0: none
};
Result<std::vector<ForkPoint>> fork_points(SessionStore& store, std::string_view id);

// The subagents that the session had at the end of that turn, or of its last one, and that nobody has closed:
// they may come along.
Result<std::vector<ForkChild>> children_at(SessionStore& store, std::string_view id,
                                           std::optional<uint64_t> last_turn);

// The new session's id. It is called after the other one's title: "Fix the parser (fork)".
Result<std::string> fork_titled(std::shared_ptr<SessionStore> store, const ForkRequest& request,
                                std::string title);
Result<std::string> fork_before(std::shared_ptr<SessionStore> store, std::string_view id,
                                const ForkPoint& point, std::string workspace, std::string title,
                                std::vector<ForkChild> children);

}  // namespace zelk::sessions
