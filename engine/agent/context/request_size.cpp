/*
 * Keeps for each provider and model the largest request worth sending: a fixed maximum until a
 * refusal puts a lower one into the session's context memory.
 */
#include "engine/agent/context/request_size.h"

#include "engine/agent/context/context_memory.h"

namespace zelk::agent {

std::string model_key(const ModelChoice& choice) {
    std::string key = std::to_string(static_cast<int>(choice.provider.kind));
    // The zero byte keeps connection and model apart: without it, "ab" with "c" and "a" with "bc"
    // would share a limit.
    return key.append(choice.provider.connection).append(1, '\0').append(choice.model);
}

uint64_t most_request_bytes(AgentSession& session) {
    const RequestLimits& limits = context_memory(session).request_limits;
    auto learned = limits.find(model_key(session.route.model));
    return learned == limits.end() ? kMostRequestBytes : learned->second;
}

bool can_lower_request_limit(AgentSession& session, uint64_t refused_bytes) {
    const RequestLimits& limits = context_memory(session).request_limits;
    const auto learned = limits.find(model_key(session.route.model));
    return refused_bytes != 0 && (learned == limits.end() || refused_bytes < learned->second);
}

void lower_request_limit(AgentSession& session, uint64_t refused_bytes) {
    // Dividing first can't overflow; a refusal at 8,000,000 bytes leaves a limit of 6,000,000.
    context_memory(session).request_limits[model_key(session.route.model)] = refused_bytes / 4 * 3;
}

}  // namespace zelk::agent
