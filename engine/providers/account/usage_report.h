#pragma once
#include "engine/providers/account/usage.h"
#include "engine/providers/provider.h"

// What was used of an account, by the services' own reports. The answers are kept: those of the last minute
// serve again, and all of them while no service answers.
namespace zelk::providers {

struct UsageOf {
    ProviderRef provider;
    std::optional<CredentialSource> credential;  // none: what the provider's requests usually take
};

// At once, without the network: `fetching` where somebody should load it.
UsageSnapshot known_usage(const UsageOf& whose, const config::Settings& settings);

// Asks for what is too old, and for all of it where a person wants it anew.
UsageSnapshot load_usage(const UsageOf& whose, const config::Settings& settings, bool anew,
                         const Cancel& cancel);

}  // namespace zelk::providers
