#include "engine/providers/auth/renewal.h"

#include "base/trace/trace.h"
#include "engine/config/settings.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/probe.h"

namespace zelk::providers {
namespace {

bool is_renewed(CredentialSource source, const config::Settings& settings) {
    switch (source) {
        case CredentialSource::zelk_login:
        case CredentialSource::chatgpt_subscription:
        case CredentialSource::grok_subscription:
        case CredentialSource::google_subscription: return true;
        case CredentialSource::sorvane_api_key:  // from a file, which may have been written anew
            return settings.gateway_endpoint.has_value();
        default: return false;
    }
}

}  // namespace

Result<std::optional<ResolvedCredential>> renew_credential(const ProviderRef& provider,
                                                           const config::Settings& settings,
                                                           const ResolvedCredential& now,
                                                           RefreshPolicy policy, const Cancel& cancel) {
    if (!is_renewed(now.source, settings)) return std::nullopt;
    const Secret* rejected = policy == RefreshPolicy::force ? &now.token : nullptr;
    auto next = TRY(resolve_provider_credential(provider, settings, now.source, policy, rejected, cancel));
    if (!next) return std::nullopt;
    if (compare_login(now, *next) == SameLogin::other) {
        trace("auth", "{}: another account or team is signed in now",
              config::credential_source_word(now.source));
        return std::unexpected(credential_error("CredentialAuthorityChanged"));
    }
    if (next->token == now.token) return std::nullopt;
    return next;
}

}  // namespace zelk::providers
