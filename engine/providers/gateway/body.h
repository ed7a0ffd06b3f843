#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::providers {

// Whom the gateway may ask, from the settings.
struct GatewayRouting {
    std::vector<std::string> providers;  // the user's order of preference
    bool only_these{};
};

// The body of a request to the gateway. `own_tools`: JSON of tools that the gateway runs itself, behind the
// request's. InvalidProviderPrompt, InvalidGatewayHistory, InvalidProviderState,
// ProviderStateTooLarge, InvalidStructuredResponseSchema, UltrafastProviderRestricted, ImageUnavailable.
Result<std::string> write_gateway_body(const ModelRequest& request, const GatewayRouting& routing,
                                       std::string_view own_tools = {});

// The same request for one token of answer. `limited`: it was written with max_output_tokens.
void ask_for_one_token(std::string& body, bool limited);

}  // namespace zelk::providers
