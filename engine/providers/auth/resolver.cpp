/*
 * Finds the credential for a request to a provider, from the environment, key files, saved logins
 * or a declared connection. resolve_provider_credential hands over to find, which picks the rules
 * of the provider's kind, and most of these end in load, which reads a single source. A Found has
 * three outcomes that callers must keep apart: an error, an empty optional for a source that has
 * nothing, and a credential. The empty one lets a search go on to the next source, while an error
 * mostly ends it. Error texts that are still empty are filled in at the end.
 */
#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/sync/deadline.h"
#include "base/trace/trace.h"
#include "engine/config/environment.h"
#include "engine/config/key_files.h"
#include "engine/config/settings.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/kept_team.h"
#include "engine/providers/auth/login_renewal.h"
#include "engine/providers/direct/connection.h"
#include "engine/providers/gateway/endpoint.h"

namespace zelk::providers {
namespace {

using config::PastedKey;
using Found = Result<std::optional<ResolvedCredential>>;

// In the order in which they are tried.
constexpr std::array kGatewaySources{CredentialSource::brantel_oidc_token, CredentialSource::sorvane_api_key,
                                     CredentialSource::zelk_login, CredentialSource::stored_key};

// False for no source and for sources of other providers; the caller then falls back to the
// settings.
bool is_gateway_source(std::optional<CredentialSource> source) {
    return source && std::ranges::find(kGatewaySources, *source) != kGatewaySources.end();
}

// A key that no request could carry: sent all the same, it would look like trouble with the network.
Found checked(ResolvedCredential credential, std::string_view place) {
    // The parameter is unsigned so that bytes from 0x80 up aren't taken for negative numbers below
    // the space. A tab inside a key (0x09) is refused, a space (0x20) passes.
    if (std::ranges::none_of(credential.token.reveal(), [](unsigned char c) { return c < ' ' || c == 0x7f; }))
        return credential;
    return fail("InvalidApiKey", fmt::format("The key in {} has characters that no key has.", place));
}

Found from_environment(CredentialSource source, const char* variable) {
    auto value = config::environment_text(variable);
    // An unset variable is no error, so the search can go on; a value that checked refuses ends
    // it.
    if (!value) return std::nullopt;
    return checked({.source = source, .token = Secret(*value)}, variable);
}

Found from_file(CredentialSource source, PastedKey key) {
    std::optional<Secret> secret = TRY(config::read_pasted_key(key));
    if (!secret) return std::nullopt;
    return checked({.source = source, .token = *std::move(secret)}, "profile file");
}

// What the person's login gives. A refresh that fails for now leaves it as it is.
Found from_account(Account account, RefreshPolicy policy, const Secret* rejected, const Cancel& cancel) {
    // force with a refused token renews only if that token is still the saved one, so a login that
    // another process has renewed meanwhile isn't renewed twice. Without a refused token force
    // renews in any case, and stored just reads.
    Renewal renewal = Renewal::when_due;
    if (policy == RefreshPolicy::force) renewal = rejected ? Renewal::if_still_saved : Renewal::always;
    if (policy == RefreshPolicy::stored) renewal = Renewal::never;
    auto found = account_credential(account, renewal, rejected, cancel);
    if (!found) {
        trace("auth", "{}: {}", config::credential_source_word(source_of(account)), found.error().name);
        // request_error gives an error without a name when the failure amounts to having no login;
        // that becomes the empty outcome instead of an error.
        Error error = request_error(found.error());
        if (error.name.empty()) return std::nullopt;  // nobody is signed in any more
        return std::unexpected(std::move(error));
    }
    if (!*found) return found;
    const ResolvedCredential& credential = **found;
    // A login without an expiry counts as lasting for ever, and one that expires this very
    // millisecond as expired. Under stored the check is skipped, and an expired login is still
    // returned.
    if (policy != RefreshPolicy::stored && credential.expires_at_ms.value_or(INT64_MAX) <= wall_ms()) {
        trace("auth", "the login has expired");
        return std::nullopt;
    }
    // The slug counts only where the id is empty: a malformed id isn't rescued by a good slug.
    if (account == Account::brantel &&
        !is_team_name(credential.team_id.empty() ? credential.team_slug : credential.team_id)) {
        trace("auth", "the login names no team");
        return std::unexpected(credential_error("LoginWithoutTeam"));
    }
    return found;
}

// What is asked for, beside the source.
struct Ask {
    RefreshPolicy policy;
    // Borrowed from the caller, like cancel below, so an Ask must not outlive the call that made
    // it.
    const Secret* rejected;
    const Cancel& cancel;
};

// Sources that belong to an account go through the saved login, and the policy matters to them
// alone; the others are simply read again.
Found load(CredentialSource source, const Ask& ask) {
    if (auto account = account_of(source))
        return from_account(*account, ask.policy, ask.rejected, ask.cancel);
    switch (source) {
        case CredentialSource::brantel_oidc_token: return from_environment(source, "BRANTEL_OIDC_TOKEN");
        case CredentialSource::sorvane_api_key: return from_environment(source, "SORVANE_API_KEY");
        case CredentialSource::stored_key: return from_file(source, PastedKey::sorvane);
        case CredentialSource::gemini_api_key: {
            auto set = from_environment(source, "GEMINI_API_KEY");
            // The file is read only when the variable is unset. A variable with a bad key returns
            // its error and doesn't fall through to the file.
            return !set || *set ? set : from_file(source, PastedKey::gemini);
        }
        default: return std::nullopt;
    }
}

Found gateway_credential(const config::Settings& settings, std::optional<CredentialSource> pinned,
                         const Ask& ask) {
    // The host's mode goes before all else, even a pinned source, and gives a credential with an
    // empty token.
    if (config::environment_text("ZELK_AUTH_MODE") == "host-managed")
        return ResolvedCredential{.source = CredentialSource::host_managed};
    // With an endpoint of its own the gateway gets the key from that endpoint's file or an error.
    // It must not fall through to the sources below, or another key would go to that address.
    if (const auto& endpoint = settings.gateway_endpoint) {
        if (!endpoint->error.empty()) return fail(endpoint->error);
        Secret key = TRY(config::read_gateway_key(endpoint->key_file));
        return ResolvedCredential{.source = CredentialSource::sorvane_api_key, .token = std::move(key)};
    }
    if (!knows_gateway(settings)) return std::nullopt;  // no key could help
    // A pinned source goes before the one in the settings, but one that isn't the gateway's, such
    // as google_subscription, is passed over.
    if (!is_gateway_source(pinned)) pinned = settings.credential_source;
    if (is_gateway_source(pinned)) {
        auto found = load(*pinned, ask);
        if (!found && *pinned == CredentialSource::stored_key) found.error().text = selected_key_text(false);
        return found;
    }

    std::optional<Error> login_error;
    for (CredentialSource source : kGatewaySources) {
        auto found = load(source, ask);
        // Cancelled is left out here, since the person's wish to stop must end the search.
        if (!found && source == CredentialSource::zelk_login && found.error() != "Cancelled") {
            login_error = std::move(found).error();  // a damaged sign-in doesn't hide a key that works
            continue;
        }
        // Any other error ends the search as a credential does; just the empty outcome leads to
        // the next source.
        if (!found || *found) return found;
    }
    // No later source had a key, so the login's error is told rather than that nothing was found.
    if (login_error) return std::unexpected(std::move(*login_error));
    return std::nullopt;
}

// The plan comes before the key, unless one of them was chosen.
Found google_credential(const config::Settings& settings, std::optional<CredentialSource> pinned,
                        const Ask& ask) {
    using enum CredentialSource;
    auto is_google = [](std::optional<CredentialSource> source) {
        return source == gemini_api_key || source == google_subscription;
    };
    if (!is_google(pinned)) pinned = settings.credential_source;
    if (is_google(pinned)) return load(*pinned, ask);
    auto plan = load(google_subscription, ask);
    // The key is tried only when there is no plan at all; a plan that fails keeps its error.
    return plan && !*plan ? load(gemini_api_key, ask) : plan;
}

Found connection_credential_now(const ProviderRef& provider, const config::Settings& settings) {
    // Called for its error: it fails when the connection was removed or changed since the
    // reference was bound, so the lookup below has something to find.
    TRY(config::bind_provider(provider, settings.connections));
    return TRY(connection_credential(*config::find_connection(settings.connections, provider.connection)));
}

Found find(const ProviderRef& provider, const config::Settings& settings,
           std::optional<CredentialSource> pinned, const Ask& ask) {
    switch (provider.kind) {
        case ProviderKind::gateway: return gateway_credential(settings, pinned, ask);
        case ProviderKind::connection: return connection_credential_now(provider, settings);
        case ProviderKind::google: return google_credential(settings, pinned, ask);
        case ProviderKind::codex: return load(CredentialSource::chatgpt_subscription, ask);
        case ProviderKind::grok: return load(CredentialSource::grok_subscription, ask);
    }
    return std::nullopt;
}

}  // namespace

Found resolve_provider_credential(const ProviderRef& provider, const config::Settings& settings,
                                  std::optional<CredentialSource> pinned, RefreshPolicy policy,
                                  const Secret* rejected_token, const Cancel& cancel) {
    if (cancel.requested()) return fail("Cancelled");
    auto found = find(provider, settings, pinned, {policy, rejected_token, cancel});
    if (!found) {
        Error error = std::move(found).error();
        trace("auth", "{}: {}", config::provider_word(provider), error.name);
        if (error.text.empty()) error.text = credential_error_text(error.name);
        return std::unexpected(std::move(error));
    }
    // Asked for another token than the refused one, and there is none.
    bool wants_newer = policy == RefreshPolicy::force || policy == RefreshPolicy::stored;
    // The source may well give the same token again: an environment variable that holds "key"
    // still does after "key" was refused. Returning it would only repeat the refusal.
    if (wants_newer && *found && rejected_token && (*found)->token == *rejected_token) return std::nullopt;
    if (*found)
        trace("auth", "{} for {}", config::credential_source_word((*found)->source),
              config::provider_word(provider));
    return found;
}

}  // namespace zelk::providers
