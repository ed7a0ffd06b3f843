#pragma once
#include <string>

#include "engine/providers/provider.h"

namespace zelk::providers::wire {

// The Responses bodies that the subscriptions take: InvalidOpenAICodexModel, InvalidXaiGrokModel,
// UnsupportedProviderOption, InvalidStructuredResponseSchema, and what is wrong with the conversation.
Result<std::string> write_subscription_body(const ModelRequest& request, const ProviderRef& route);

}  // namespace zelk::providers::wire
