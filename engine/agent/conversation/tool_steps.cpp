#include "engine/agent/conversation/tool_steps.h"

#include <algorithm>

namespace zelk::agent {

Result<void> add_to_record(TurnRecord& record, std::span<const ModelMessage> messages) {
    for (size_t i = 0; i < messages.size();) {
        const auto* assistant = std::get_if<AssistantMessage>(&messages[i++]);
        if (!assistant) continue;
        ToolStep step;
        for (; i < messages.size(); ++i) {
            const auto* result = std::get_if<ToolResult>(&messages[i]);
            if (!result) break;
            step.tool_results.push_back(*result);
        }
        if (step.tool_results.empty() && !assistant->standalone) continue;
        step.assistant = *assistant;
        std::erase_if(step.assistant.tool_calls, [&](const ToolCall& call) {
            return std::none_of(step.tool_results.begin(), step.tool_results.end(),
                                [&](const ToolResult& result) { return result.call_id == call.id; });
        });
        record.tool_steps.push_back(std::move(step));
    }
    return {};
}

}  // namespace zelk::agent
