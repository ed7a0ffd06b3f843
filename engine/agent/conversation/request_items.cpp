#include "engine/agent/conversation/request_items.h"

namespace zelk::agent {

Result<void> prepare_request_items(RunningTurn& turn) {
    auto& sent = turn.request.messages;
    for (; turn.in_request < turn.messages.size(); ++turn.in_request)
        sent.push_back(turn.messages[turn.in_request]);
    return {};
}

}  // namespace zelk::agent
