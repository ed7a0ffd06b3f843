#include "engine/agent/context/system_texts.h"

namespace zelk::agent {

Result<std::vector<SystemMessage>> system_texts(const AgentSession& session, const Cancel&) {
    std::vector<SystemMessage> texts;
    for (const std::string& text : session.system_texts) texts.push_back({.text = text});
    if (!texts.empty()) texts.back().cache_breakpoint = true;
    return texts;
}

Result<std::vector<ModelMessage>> turn_context(const AgentSession&, const Cancel&) {
    return std::vector<ModelMessage>{};
}

}  // namespace zelk::agent
