#pragma once
#include <memory>

#include "engine/config/connections.h"
#include "engine/providers/provider.h"

namespace zelk::providers {

// Calls to a provider that the user declared in the settings, in the connection's wire format.
std::shared_ptr<Provider> make_connection_provider(const config::Connection& connection);

// What the connection's requests authenticate with, read now: the token of the environment variable that it
// names. One without a token needs none, or gets it from its helper program at each request.
// MissingConfiguredProviderCredential, InvalidConfiguredProviderCredential.
Result<ResolvedCredential> connection_credential(const config::Connection& connection);

}  // namespace zelk::providers
