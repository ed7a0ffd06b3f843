#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/hash.h"

namespace zelk::conversation {

using Texts = std::vector<std::string>;
using Shared = std::shared_ptr<const std::string>;
using Effort = std::string;  // "auto" or a level's word
enum class ProviderKind { gateway, codex, grok, google, connection };
struct ProviderRef {
    ProviderKind kind{};
    std::string connection;         // a declared connection's id
    std::optional<Digest> binding;  // its fingerprint; none: never the same route
    bool operator==(const ProviderRef&) const = default;
    // Whatever their bindings are.
    bool is_same_provider(const ProviderRef& other) const {
        return kind == other.kind && connection == other.connection;
    }
};
struct ModelChoice {
    ProviderRef provider;
    std::string model;
    Effort effort = "auto";
    bool fast_mode{}, ultrafast_mode{};
    bool operator==(const ModelChoice&) const = default;
};
enum class PermissionMode { ask, auto_, full_access };
enum class Surface { interactive, ask, acp, libzelk, subagent };  // stored app, ask, acp, sdk, child
enum class CredentialSource : int {
    brantel_oidc_token,
    sorvane_api_key,
    zelk_login,
    stored_key,
    chatgpt_subscription,
    grok_subscription,
    gemini_api_key,
    google_subscription,
    host_managed,
    configured
};
struct ModelRoute {  // on which an agent goes on
    ModelChoice model;
    std::optional<CredentialSource> credential;  // none: what the provider's requests usually take
};
struct UsageRecord {  // absent: not reported; sums saturate
    std::optional<uint64_t> input, output, cache_read, cache_write, reasoning;
    bool operator==(const UsageRecord&) const = default;
};

}  // namespace zelk::conversation

namespace zelk {
using namespace conversation;
}
