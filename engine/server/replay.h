#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "engine/agent/host.h"

namespace zelk::server {

// Takes one update. Those with the same message id are pieces of one message.
using TakeUpdate = std::function<void(std::string update, std::string_view message_id)>;

// A stored turn as the updates that it brought when it ran. `broken_off`: it ended with its process. What
// only the agent was told stays out. With `after_words`, which says whether the update before was the agent's
// words and is kept up to date, more of them begin a paragraph: plain editors put them together.
void replay_turn(const Turn& turn, bool broken_off, const agent::AgentSession& session,
                 const TakeUpdate& take, bool* after_words = nullptr);

}  // namespace zelk::server
