#include <algorithm>
#include <array>

#include "base/sync/deadline.h"
#include "base/text/ascii.h"
#include "base/trace/trace.h"
#include "engine/config/environment.h"
#include "engine/config/key_files.h"
#include "engine/config/settings.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/login_file.h"
#include "engine/providers/direct/connection.h"

namespace zelk::providers {
namespace {

using config::PastedKey;
using Found = Result<std::optional<ResolvedCredential>>;

// A token that is about to expire may not outlive the request.
constexpr int64_t kExpiryMargin = 60'000;

// In the order in which they are tried.
constexpr std::array kGatewaySources{CredentialSource::brantel_oidc_token, CredentialSource::sorvane_api_key,
                                     CredentialSource::zelk_login, CredentialSource::stored_key};

bool is_gateway_source(std::optional<CredentialSource> source) {
    return source && std::ranges::find(kGatewaySources, *source) != kGatewaySources.end();
}

Found from_environment(CredentialSource source, const char* variable) {
    auto value = config::environment_text(variable);
    if (!value) return std::nullopt;
    return ResolvedCredential{.source = source, .token = Secret(*value)};
}

Found from_file(CredentialSource source, PastedKey key) {
    std::optional<Secret> secret = TRY(config::read_pasted_key(key));
    if (!secret) return std::nullopt;
    return ResolvedCredential{.source = source, .token = *std::move(secret)};
}

bool is_team(std::string_view team) {
    return !team.empty() && team.size() <= 128 &&
           std::ranges::all_of(team, [](char c) { return is_letter_or_digit(c) || c == '-' || c == '_'; });
}

Found from_login() {
    std::optional<SavedLogin> login = TRY(read_saved_login());
    if (!login) return std::nullopt;
    int64_t usable_until = login->expires_at_ms - std::min(kExpiryMargin, login->expires_at_ms);
    if (usable_until <= wall_ms()) {
        trace("auth", "the saved login has expired");
        return std::nullopt;
    }
    if (!is_team(login->team_id.empty() ? login->team_slug : login->team_id)) {
        trace("auth", "the saved login names no team");
        return std::nullopt;
    }
    return ResolvedCredential{.source = CredentialSource::zelk_login,
                              .token = login->access_token,
                              .team_id = login->team_id,
                              .team_slug = login->team_slug,
                              .expires_at_ms = usable_until};
}

Found load(CredentialSource source) {
    switch (source) {
        case CredentialSource::brantel_oidc_token: return from_environment(source, "BRANTEL_OIDC_TOKEN");
        case CredentialSource::sorvane_api_key: return from_environment(source, "SORVANE_API_KEY");
        case CredentialSource::zelk_login: return from_login();
        case CredentialSource::stored_key: return from_file(source, PastedKey::sorvane);
        case CredentialSource::gemini_api_key: {
            auto set = from_environment(source, "GEMINI_API_KEY");
            return *set ? set : from_file(source, PastedKey::gemini);
        }
        default: return std::nullopt;  // no sign-in to it yet
    }
}

Found gateway_credential(const config::Settings& settings, std::optional<CredentialSource> pinned) {
    if (config::environment_text("ZELK_AUTH_MODE") == "host-managed")
        return ResolvedCredential{.source = CredentialSource::host_managed};
    if (const auto& endpoint = settings.gateway_endpoint) {
        if (!endpoint->error.empty()) return fail(endpoint->error);
        Secret key = TRY(config::read_gateway_key(endpoint->key_file));
        return ResolvedCredential{.source = CredentialSource::sorvane_api_key, .token = std::move(key)};
    }
    if (!is_gateway_source(pinned)) pinned = settings.credential_source;
    if (is_gateway_source(pinned)) return load(*pinned);

    std::optional<Error> login_error;
    for (CredentialSource source : kGatewaySources) {
        auto found = load(source);
        if (!found && source == CredentialSource::zelk_login) {
            login_error = std::move(found).error();  // a damaged sign-in doesn't hide a key that works
            continue;
        }
        if (!found || *found) return found;
    }
    if (login_error) return fail("CredentialStorageUnavailable");
    return std::nullopt;
}

Found connection_credential_now(const ProviderRef& provider, const config::Settings& settings) {
    TRY(config::bind_provider(provider, settings.connections));
    return TRY(connection_credential(*config::find_connection(settings.connections, provider.connection)));
}

Found find(const ProviderRef& provider, const config::Settings& settings,
           std::optional<CredentialSource> pinned) {
    switch (provider.kind) {
        case ProviderKind::gateway: return gateway_credential(settings, pinned);
        case ProviderKind::connection: return connection_credential_now(provider, settings);
        case ProviderKind::google: return load(CredentialSource::gemini_api_key);
        case ProviderKind::codex:
        case ProviderKind::grok: break;
    }
    return std::nullopt;
}

}  // namespace

Found resolve_provider_credential(const ProviderRef& provider, const config::Settings& settings,
                                  std::optional<CredentialSource> pinned, RefreshPolicy policy,
                                  const Secret* rejected_token, const Cancel& cancel) {
    if (cancel.requested()) return fail("Cancelled");
    auto found = find(provider, settings, pinned);
    if (!found) {
        Error error = std::move(found).error();
        trace("auth", "{}: {}", config::provider_word(provider), error.name);
        if (std::string text = credential_error_text(error.name); !text.empty()) error.text = std::move(text);
        return std::unexpected(std::move(error));
    }
    // Asked for another token than the refused one, and there is none.
    bool wants_newer = policy == RefreshPolicy::force || policy == RefreshPolicy::stored;
    if (wants_newer && *found && rejected_token && (*found)->token == *rejected_token) return std::nullopt;
    if (*found)
        trace("auth", "{} for {}", config::credential_source_word((*found)->source),
              config::provider_word(provider));
    return found;
}

}  // namespace zelk::providers
