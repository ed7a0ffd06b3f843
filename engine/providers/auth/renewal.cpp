/*
 * Gets another token for the login that a running turn already uses, and describes the login that
 * a request lacks. renew_credential asks the resolver for the same source again and compares the
 * answer with the credential in hand, so that the turn goes on with the same account or fails.
 * awaited_login builds a credential that has an account's source but an empty token; is_awaited
 * knows it by that shape, and missing_login turns it into the request's failure.
 */
#include "engine/providers/auth/renewal.h"

#include <fmt/format.h>

#include "base/trace/trace.h"
#include "engine/config/environment.h"
#include "engine/config/settings.h"
#include "engine/config/words.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/login_renewal.h"
#include "engine/providers/auth/probe.h"
#include "engine/providers/errors.h"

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
    // The source in use is passed as the pinned one, so a key from another source can't take over
    // in the middle of a turn.
    auto next = TRY(resolve_provider_credential(provider, settings, now.source, policy, rejected, cancel));
    if (!next) return std::nullopt;
    // With an empty token there was no login yet, so there is nothing that the new one could
    // differ from.
    if (!now.token.empty() && compare_login(now, *next) == SameLogin::other) {
        trace("auth", "{}: another account or team is signed in now",
              config::credential_source_word(now.source));
        return std::unexpected(credential_error("CredentialAuthorityChanged"));
    }
    if (next->token == now.token) return std::nullopt;
    return next;
}

std::optional<ResolvedCredential> awaited_login(const ProviderRef& provider, const config::Settings& settings,
                                                std::optional<CredentialSource> pinned) {
    const auto account = account_for(provider.kind);
    if (!account || !issuer_of(*account)) return {};
    if (provider.kind == ProviderKind::gateway &&
        (settings.gateway_endpoint || config::environment_text("ZELK_AUTH_MODE") == "host-managed"))
        return {};
    const auto chosen = pinned ? pinned : settings.credential_source;
    const bool takes_keys = provider.kind == ProviderKind::gateway || provider.kind == ProviderKind::google;
    // Somebody who chose stored_key for the gateway isn't helped by signing in, so no login is
    // awaited. Codex and Grok take no keys, and the choice is ignored for them.
    if (takes_keys && chosen && !account_of(*chosen)) return {};
    return ResolvedCredential{.source = source_of(*account)};
}

// An empty token isn't enough by itself: a host-managed credential has none either.
bool is_awaited(const ResolvedCredential& credential) {
    return credential.token.empty() && account_of(credential.source);
}

ModelFailure missing_login(const ResolvedCredential& awaited, Error trouble) {
    const auto account = account_of(awaited.source);
    // Trouble of other kinds is dropped here and becomes MissingCredentials, which signing in
    // repairs.
    if (trouble == "CredentialTemporarilyUnavailable") {
        if (account && is_issuer_out_of_reach(*account))
            return {.error = std::move(trouble), .transport = ModelFailure::Transport::unreachable};
        // Copied first, because the initializer of .error moves `trouble` away before .details is
        // set.
        std::string text = trouble.text;
        return {.error = std::move(trouble),
                .error_class = ProviderErrorClass::unavailable,
                .details = std::move(text)};
    }
    return {.error = {"MissingCredentials",
                      account ? fmt::format("Not signed in to {}", kAccountNames[*account]) : ""},
            .error_class = ProviderErrorClass::unauthorized};
}

}  // namespace zelk::providers
