/*
 * Tells which credentials exist and which one a provider would use, without giving out their
 * texts. probe_credential looks at one source, in the environment or in a file;
 * summarize_credentials does so for all sources and leaves out the gateway's when no gateway is
 * known. credential_state resolves the provider's own credential first, then hands its source to
 * connected_providers together with that summary. compare_login stands apart and works on two
 * credentials that are already resolved.
 */
#include "engine/providers/auth/probe.h"

#include <sys/stat.h>

#include <algorithm>
#include <vector>

#include "base/files/home.h"
#include "base/sync/date.h"
#include "engine/config/environment.h"
#include "engine/config/key_files.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/gateway/endpoint.h"

namespace zelk::providers {
namespace {

Presence in_environment(const char* variable) {
    return config::environment_text(variable) ? Presence::stored : Presence::absent;
}

// Judges a sign-in file by its status alone and never parses it, so a damaged file of a permitted
// size still counts as stored.
Presence sign_in_file(std::string_view name, off_t max_bytes) {
    auto state = open_state_folder(StateUse::read);
    if (!state || state_folder().empty()) return Presence::unusable;
    if (!*state) return Presence::absent;
    auto status = state->status(name);
    if (!status) return status.error() == "FileNotFound" ? Presence::absent : Presence::unusable;
    // 077 covers all rights of the group and of others: 0600 leaves 0 and passes, 0640 leaves 040
    // and doesn't. An empty file is unusable, not absent.
    bool good = S_ISREG(status->st_mode) && status->st_nlink == 1 && (status->st_mode & 077) == 0 &&
                status->st_size >= 1 && status->st_size <= max_bytes;
    return good ? Presence::stored : Presence::unusable;
}

Presence key_file(config::PastedKey key) {
    auto found = config::read_pasted_key(key);
    if (!found) return Presence::unusable;
    return *found ? Presence::stored : Presence::absent;
}

// The selected source counts even if the summary doesn't have it as stored, which is the only way
// host_managed can show up. A provider is named once, however many of its sources are there.
std::string connected_providers(const CredentialSummary& found, const ProviderRef& in_use,
                                std::optional<CredentialSource> selected) {
    using enum CredentialSource;
    struct Row {
        std::string_view name;
        std::vector<CredentialSource> sources;
    };
    // No row lists `configured`, so its name comes from the connection. An empty `selected`
    // compares unequal here and needs no check.
    std::string names = selected == configured ? in_use.connection : "";
    for (const Row& row :
         {Row{"Brantel Sorvane", {brantel_oidc_token, sorvane_api_key, zelk_login, stored_key, host_managed}},
          Row{"Codex", {chatgpt_subscription}}, Row{"Grok", {grok_subscription}},
          Row{"Google", {gemini_api_key, google_subscription}}})
        if (std::ranges::any_of(row.sources, [&](CredentialSource source) {
                return source == selected || found[static_cast<size_t>(source)] == Presence::stored;
            }))
            names.append(names.empty() ? "" : ", ").append(row.name);
    return names.empty() ? "none" : names;
}

}  // namespace

Presence probe_credential(CredentialSource source) {
    switch (source) {
        case CredentialSource::brantel_oidc_token: return in_environment("BRANTEL_OIDC_TOKEN");
        case CredentialSource::sorvane_api_key: return in_environment("SORVANE_API_KEY");
        case CredentialSource::zelk_login: return sign_in_file("auth.json", 65536);
        case CredentialSource::stored_key: return key_file(config::PastedKey::sorvane);
        case CredentialSource::chatgpt_subscription: return sign_in_file("chatgpt-auth.json", 65536);
        case CredentialSource::grok_subscription: return sign_in_file("grok-auth.json", 65536);
        case CredentialSource::gemini_api_key:
            // The variable goes first: when it is set, an unusable key file doesn't matter.
            if (in_environment("GEMINI_API_KEY") == Presence::stored) return Presence::stored;
            return key_file(config::PastedKey::gemini);
        case CredentialSource::google_subscription: return sign_in_file("google-auth.json", 262144);
        case CredentialSource::host_managed:
        case CredentialSource::configured: break;
    }
    return Presence::absent;
}

CredentialSummary summarize_credentials(const config::Settings& settings) {
    const bool has_gateway = knows_gateway(settings);
    // Zeroes the array, and zero is Presence::absent. Skipped sources rely on that, so `absent`
    // has to stay the first enumerator.
    CredentialSummary summary{};
    for (size_t i = 0; i < summary.size(); ++i) {
        const auto source = static_cast<CredentialSource>(i);
        if (has_gateway || provider_of(source) != ProviderKind::gateway)
            summary[i] = probe_credential(source);
    }
    return summary;
}

SameLogin compare_login(const ResolvedCredential& now, const ResolvedCredential& next) {
    // The id goes before the slug. A login with id "t1" and slug "one" therefore differs from one
    // that has only the slug "one".
    auto team = [](const ResolvedCredential& one) {
        return one.team_id.empty() ? one.team_slug : one.team_id;
    };
    if (now.source != next.source || now.account_id != next.account_id || team(now) != team(next))
        return SameLogin::other;
    // The same token with another expiry is new_token too.
    return now.token == next.token && now.expires_at_ms == next.expires_at_ms ? SameLogin::same
                                                                              : SameLogin::new_token;
}

CredentialState credential_state(const ProviderRef& provider, const config::Settings& settings,
                                 std::optional<CredentialSource> pinned, const Cancel& cancel,
                                 bool in_terminal) {
    // Three outcomes follow: an error, whose text becomes the help; no credential, which gets a
    // help text of its own; or a credential. In the first two `source` stays empty.
    auto found =
        resolve_provider_credential(provider, settings, pinned, RefreshPolicy::stored, nullptr, cancel);
    CredentialState state;
    if (!found) state.help = found.error().text;
    if (found && !*found) state.help = missing_credential_text(provider, settings, pinned, in_terminal);
    if (found && *found) {
        const ResolvedCredential& credential = **found;
        state.source = credential.source;
        // A credential without an expiry gets the largest time and so never counts as expired. One
        // that ends at this very millisecond does.
        state.expired = credential.expires_at_ms.value_or(INT64_MAX) <= wall_ms();
        state.renewable = account_of(credential.source).has_value();
        // For display the slug goes first, the reverse of compare_login.
        state.team = credential.team_slug.empty() ? credential.team_id : credential.team_slug;
    }
    state.connected = connected_providers(summarize_credentials(settings), provider, state.source);
    return state;
}

}  // namespace zelk::providers
