#pragma once
#include <string>

#include "base/error.h"
#include "engine/config/settings.h"

namespace zelk::providers {

// Where the gateway's other services are: ZELK_GATEWAY_BASE_URL when it names this machine, else the
// settings' gateway_endpoint, else the maker's. GatewayAddressMissing in a build that doesn't know it.
Result<std::string> gateway_base_url(const config::Settings& settings);

// Where prompts go; ZELK_GATEWAY_CHAT_URL moves them alone. Never the maker's gateway when the settings name
// another one that can't be used: GatewayEndpointInvalid and its like.
Result<std::string> gateway_chat_url(const config::Settings& settings);

// Without one, no key or sign-in for it is of use.
bool knows_gateway(const config::Settings& settings);

Result<std::string> gateway_models_url(const config::Settings& settings);

// "Gateway endpoint at http://127.0.0.1:8080 is not answering"; empty unless the settings name the address.
std::string unreachable_endpoint_text(std::string_view url, const config::Settings& settings);

}  // namespace zelk::providers
