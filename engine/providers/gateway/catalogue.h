#pragma once
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::providers {

// The gateway's models for the credential's team, the best first, from the process's list. HttpStatus,
// MalformedModelList, Timeout, Cancelled and what the connection says.
Result<std::vector<ModelInfo>> load_gateway_models(const ResolvedCredential& credential,
                                                   const config::Settings& settings, const Cancel& cancel,
                                                   Deadline deadline);

// The body of the gateway's answer.
Result<std::vector<ModelInfo>> parse_gateway_models(std::string body);

// The same, from the gateway itself: whether it takes this login, for this team, at this moment.
Result<std::vector<ModelInfo>> ask_gateway_models(const ResolvedCredential& credential,
                                                  const config::Settings& settings, const Cancel& cancel);

}  // namespace zelk::providers
