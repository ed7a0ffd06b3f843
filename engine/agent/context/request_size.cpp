#include "engine/agent/context/request_size.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/agent/context/context_memory.h"

namespace zelk::agent {

std::string model_key(const ModelChoice& choice) {
    std::string key = std::to_string(static_cast<int>(choice.provider.kind));
    return key.append(choice.provider.connection).append(1, '\0').append(choice.model);
}

uint64_t most_request_bytes(AgentSession& session) {
    const RequestLimits& limits = context_memory(session).request_limits;
    auto learned = limits.find(model_key(session.route.model));
    return learned == limits.end() ? kMostRequestBytes : learned->second;
}

bool learn_request_limit(AgentSession& session, uint64_t refused_bytes) {
    RequestLimits& limits = context_memory(session).request_limits;
    auto [learned, first] = limits.try_emplace(model_key(session.route.model), UINT64_MAX);
    if (refused_bytes == 0 || refused_bytes >= learned->second) {
        if (first) limits.erase(learned);
        return false;
    }
    learned->second = refused_bytes / 4 * 3;
    trace("agent", "request_size_retry model={} bytes={} limit={}", session.route.model.model, refused_bytes,
          learned->second);
    return true;
}

}  // namespace zelk::agent
