#pragma once
#include <cstdint>
#include <string>

#include "engine/agent/session.h"

namespace zelk::agent {

// What is learned of a model is kept by its provider and name.
std::string model_key(const ModelChoice& choice);

inline constexpr uint64_t kMostRequestBytes = 30 << 20;

// What the turn's model takes: that much, or what its provider's refusals have taught the session.
uint64_t most_request_bytes(AgentSession& session);

// The provider refused a request as too large. Whether that says more than is known; the next one is then
// built to fit.
bool can_lower_request_limit(AgentSession& session, uint64_t refused_bytes);
void lower_request_limit(AgentSession& session, uint64_t refused_bytes);

}  // namespace zelk::agent
