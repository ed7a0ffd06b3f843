#include "engine/agent/conversation/history_replay.h"

namespace zelk::agent {

std::vector<ModelMessage> replay_history(const History& history, const ModelChoice&) {
    std::vector<ModelMessage> messages;
    for (const auto& entry : history) {
        const auto* turn = std::get_if<conversation::Turn>(entry.get());
        if (!turn) continue;
        UserMessage user;
        user.content = turn->user;
        messages.emplace_back(std::move(user));
        for (const ToolStep& step : turn->execution.tool_steps) {
            messages.emplace_back(step.assistant);
            for (const ToolResult& result : step.tool_results) messages.emplace_back(result);
        }
        if (!turn->assistant.text.empty()) messages.emplace_back(turn->assistant);
    }
    return messages;
}

}  // namespace zelk::agent
