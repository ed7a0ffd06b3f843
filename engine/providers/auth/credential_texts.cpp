/*
 * Turns the names of credential errors, and sources that are missing or refused, into sentences
 * for people. Errors are first sorted by what would help against them; request_error then folds
 * the many names of storage and refresh into a few that have a text. Many texts come in two
 * wordings, with slash commands for somebody inside zelk and with shell commands for everybody
 * else. An empty string means that there is no text for the case, so callers have to be ready for
 * one.
 */
#include "engine/providers/auth/credential_texts.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/text/display.h"
#include "engine/config/mods/installed.h"
#include "engine/config/provider_keys.h"
#include "engine/config/words.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/gateway/endpoint.h"

namespace zelk::providers {
namespace {

// One form for two tables: in kErrors the text stands alone, in kFailures it is the rest of a
// sentence that begins with a credential's label.
struct Row {
    std::string_view name, text;
};
// clang-format off
constexpr Row kErrors[] = {
    {"GatewayAddressMissing", "This build of zelk doesn't know the address of Brantel Sorvane. Choose another provider, or install a build that does."},
    {"GatewayEndpointBaseUrlInvalid", "gateway_endpoint.base_url must be http://127.0.0.1:<port> or http://[::1]:<port>."},
    {"GatewayEndpointKeyFileNameInvalid", "gateway_endpoint.key_file must be a .key filename with no folder."},
    {"GatewayEndpointKeyFileMissing", "The gateway endpoint key file is missing."},
    {"GatewayEndpointKeyFileNotRegular", "Gateway endpoint key file must be a regular file."},
    {"GatewayEndpointKeyFileNotOwned", "Gateway endpoint key file is owned by another user."},
    {"GatewayEndpointKeyFileInsecure", "Other users can read the gateway endpoint key file; run chmod 600."},
    {"GatewayEndpointKeyFileLinked", "Gateway endpoint key file must not be hard-linked."},
    {"GatewayEndpointKeyFileTooLarge", "Gateway endpoint key file is larger than 8192 bytes."},
    {"GatewayEndpointKeyFileEmpty", "Gateway endpoint key file is empty."},
    {"GatewayEndpointKeyFileMalformed", "Gateway endpoint key file has invalid characters."},
    {"GatewayEndpointKeyFileUnreadable", "Could not read the gateway endpoint key file."},
    {"CredentialStorageUnavailable", "Saved credential storage is unavailable. Check the saved credential, then retry."},
    {"GoogleSignInRequired", "Sign in with Google again: run zelk login google."},
    {"CredentialTemporarilyUnavailable", "Credential refresh is temporarily unavailable. Retry shortly."},
    {"CredentialRefreshPersistenceUncertain", "Credential could not be saved. Check authentication storage before signing in again."},
    {"CredentialAuthorityChanged", "The credential account or team changed. Review authentication before retrying."},
    {"LoginWithoutTeam", "You are signed in to Brantel, but no team is chosen yet. Choose one with zelk teams, or under /login in zelk."},
    {"ClientIdMissing", "This build of zelk can't sign in there: it has no client id for that account."},
    {"GoogleClientNotConfigured", "This build has no Google client secret, so it cannot sign in with Google. Use Gemini API key."},
    {"GoogleSessionDamaged", "Your saved Google sign-in is damaged. Run zelk login google to sign in again."},
    {"HomeNotSet", "HOME is not set to an absolute path, so zelk doesn't know where your credentials are. Set HOME, or SORVANE_API_KEY."},
    {"StoredKeyInsecure", "zelk could not read the stored API key from profile file. A key may be saved but unreadable. Set ZELK_TRACE_LOG for the failing step, or set SORVANE_API_KEY."},
    {"StoredKeyUnreadable", "zelk could not read the stored API key from profile file. A key may be saved but unreadable. Set ZELK_TRACE_LOG for the failing step, or set SORVANE_API_KEY."},
};
// clang-format on

// Of a key that lies ready, and that nobody has chosen yet.
std::string ready_key_text(bool in_terminal) {
    // A variable that is set but empty counts as not set. The text starts with a blank because it
    // is appended to a finished sentence.
    if (environment_variable("GEMINI_API_KEY").empty()) return {};
    return fmt::format(" GEMINI_API_KEY is set: {}provider google uses it.", in_terminal ? "/" : "zelk ");
}

// Goes from the most particular case to the most general: a conversation that can go on elsewhere,
// settings that can't be found, no gateway known, and last a known gateway without a credential.
std::string gateway_text(bool in_terminal, const config::Settings& settings, std::string_view conversation) {
    if (const std::string other = provider_to_go_on_with(ProviderKind::gateway, settings);
        !other.empty() && !conversation.empty()) {
        // The second argument ends in "/provider" or "--provider", and the provider's word after
        // it completes the command. In a shell, conversation c1 and provider P give "run zelk
        // --resume c1 --provider P".
        return fmt::format(
            "This conversation used Brantel Sorvane, whose address this build of zelk doesn't know. Your "
            "provider is now {0}. To go on with it, {1} {0}.",
            other,
            in_terminal ? "type /provider" : fmt::format("run zelk --resume {} --provider", conversation));
    }
    if (!knows_gateway(settings) && state_folder().empty())  // one may be set up, and can't be found
        return "HOME is not set to an absolute path, so zelk doesn't know where your settings and keys are. "
               "Set HOME.";
    if (!knows_gateway(settings))  // no key could help
        return fmt::format(
                   "No model provider is set up. Run {} to connect an account, a key or a model server "
                   "on this computer.",
                   in_terminal ? "/login" : "zelk login") +
               ready_key_text(in_terminal);
    return in_terminal ? "zelk needs access to Brantel Sorvane. Run /login to sign in, /provider to use an "
                         "API key, or set SORVANE_API_KEY."
                       : "zelk needs access to Brantel Sorvane. Run zelk login to sign in, zelk login "
                         "brantel --api-key to use an API key, or set SORVANE_API_KEY.";
}

// Where the credential would come from when nothing was selected.
std::optional<CredentialSource> only_source(ProviderKind provider) {
    switch (provider) {
        case ProviderKind::codex: return CredentialSource::chatgpt_subscription;
        case ProviderKind::grok: return CredentialSource::grok_subscription;
        case ProviderKind::google: return CredentialSource::gemini_api_key;
        case ProviderKind::connection: return CredentialSource::configured;
        // The gateway has several possible sources, so none is singled out, and
        // missing_credential_text falls back to gateway_text.
        case ProviderKind::gateway: break;
    }
    return {};
}

}  // namespace

ProviderKind provider_of(CredentialSource source) {
    switch (source) {
        case CredentialSource::chatgpt_subscription: return ProviderKind::codex;
        case CredentialSource::grok_subscription: return ProviderKind::grok;
        case CredentialSource::gemini_api_key:
        case CredentialSource::google_subscription: return ProviderKind::google;
        case CredentialSource::configured: return ProviderKind::connection;
        // Takes the gateway's own sources, which are the OIDC token, the API key from the
        // environment, the login and the stored key, and also host_managed. A source added later
        // lands here too unless it gets a case.
        default: return ProviderKind::gateway;
    }
}

// Empty unless three things hold: the gateway was used, this build and these settings don't know
// it, and the settings have chosen another provider. The caller takes empty as having nowhere else
// to go.
std::string provider_to_go_on_with(ProviderKind used, const config::Settings& settings) {
    const auto& chosen = settings.provider;
    const bool has_other = chosen && chosen->kind != ProviderKind::gateway;
    return used == ProviderKind::gateway && has_other && !knows_gateway(settings)
               ? config::provider_word(*chosen)
               : std::string();
}

std::string_view credential_label(CredentialSource source, const config::Settings& settings) {
    switch (source) {
        case CredentialSource::brantel_oidc_token: return "BRANTEL_OIDC_TOKEN";
        case CredentialSource::sorvane_api_key:
            // The same source has two names: with a gateway endpoint in the settings, the variable
            // isn't what the person has set up.
            return settings.gateway_endpoint ? "gateway endpoint" : "SORVANE_API_KEY";
        case CredentialSource::zelk_login: return "zelk login";
        case CredentialSource::stored_key: return "stored API key (profile file)";
        case CredentialSource::chatgpt_subscription: return "Codex subscription";
        case CredentialSource::grok_subscription: return "Grok subscription";
        case CredentialSource::gemini_api_key: return "Gemini API key";
        case CredentialSource::google_subscription: return "Google AI Ultra plan";
        case CredentialSource::host_managed: return "host managed";
        // Leaves the switch for the return below, so a value without a case would get that label
        // as well.
        case CredentialSource::configured: break;
    }
    return "configured provider";
}

// Builds label, status and hint into one line. For Grok in a session: "Grok subscription
// authentication failed · HTTP 401 · Reconnect Grok through /login to repair this source."
std::string refused_credential_text(CredentialSource source, const ProviderRef& provider,
                                    const config::Settings& settings, bool in_session) {
    // Null when the provider names no connection of the settings; the code below has to allow for
    // that.
    const config::Connection* connection = config::find_connection(settings.connections, provider.connection);
    const std::string login = in_session ? "/login" : "zelk login";
    // Stays as it is for sources without a case below, such as the keys and the OIDC token.
    std::string hint = "Run " + (in_session ? "/provider" : login) + " to repair this source.";
    switch (source) {
        case CredentialSource::zelk_login: hint = "Run " + login + " to repair this source."; break;
        case CredentialSource::chatgpt_subscription:
            hint = "Reconnect Codex through " + login + " to repair this source.";
            break;
        case CredentialSource::grok_subscription:
            hint = "Reconnect Grok through " + login + " to repair this source.";
            break;
        case CredentialSource::google_subscription:
            hint = "Reconnect Google through " + login + " to repair this source.";
            break;
        case CredentialSource::host_managed: hint = "Authentication is managed by the host."; break;
        case CredentialSource::configured:
            // Two remedies: a connection that asks for a saved key gets another one through login,
            // and for the others the person is sent to the place where the connection is written
            // down. An unknown connection goes the second way, as connection_place accepts null.
            hint = connection && config::asks_for_saved_key(*connection)
                       ? "Save another key for " + printable(connection->id) + " through " + login +
                             ", or in Settings, Providers."
                       : "Check the connection's auth in " + connection_place(connection) + ".";
            break;
        default: break;
    }
    return std::string(credential_label(source, settings)) + " authentication failed · HTTP 401 · " + hint;
}

// The first three texts name the settings as the person knows them, which is found out at run
// time, so they can't stand in the constant table.
std::string credential_error_text(std::string_view name) {
    std::string settings = config::user_settings_label();
    if (name == "GatewayEndpointInvalid")
        return "gateway_endpoint in " + settings + " must have base_url and key_file.";
    if (name == "ConfiguredProviderChanged")
        return "This session's custom connection changed in " + settings +
               " or its mod after the session was saved: its protocol, base_url, or auth. Change it back, or "
               "start a new session.";
    if (name == "ConfiguredProviderRemoved")
        return "This session's custom connection is no longer in " + settings +
               " or an installed mod. Add it back, or start a new session.";
    const Row* found = std::ranges::find(kErrors, name, &Row::name);
    // A name without a row gives an empty text, not a general one.
    return found == std::end(kErrors) ? std::string() : std::string(found->text);
}

// Sorts an error by what can be done about it: wait, sign in again, repair the setup, look after
// what wasn't saved, or check the account. A name that isn't listed counts as temporary, so a new
// error that waiting can't cure needs a row here.
CredentialTrouble credential_trouble(std::string_view name) {
    struct Kind {
        std::string_view name;
        CredentialTrouble trouble;
    };
    using enum CredentialTrouble;
    static constexpr Kind kKinds[] = {
        {"AccessDenied", sign_in_again},
        {"CredentialRefreshUnavailable", sign_in_again},
        {"CredentialRefreshRejected", sign_in_again},
        {"ExpiredToken", sign_in_again},
        {"InvalidClient", sign_in_again},
        {"InvalidGrant", sign_in_again},
        {"NoRefreshToken", sign_in_again},
        {"GoogleSignInRequired", sign_in_again},
        {"DurablePathUnsafe", setup},
        {"PrivateStatePermissionsUnsupported", setup},
        {"StoredKeyInsecure", setup},
        {"StoredKeyUnreadable", setup},
        {"InvalidChatGptAuthSession", setup},
        {"InvalidGrokAuthSession", setup},
        {"HomeNotSet", setup},
        {"CredentialStorageUnavailable", setup},
        {"InvalidAuthSession", setup},
        {"InsecureAuthFile", setup},
        {"GoogleSessionDamaged", setup},
        {"GoogleClientNotConfigured", setup},
        {"GoogleSessionTooLarge", setup},
        {"InvalidGoogleSession", setup},
        {"GoogleSessionTooManyAccounts", setup},
        {"OAuthSessionCleanupUncertain", not_saved},
        {"ReplaceIndeterminate", not_saved},
        {"CredentialRefreshPersistenceUncertain", not_saved},
        {"CredentialPersistenceFailed", not_saved},
        {"CredentialAuthorityChanged", account_changed},
        {"SessionChanged", account_changed},
        {"ChatGptAccountChanged", account_changed},
        {"GoogleAccountChanged", account_changed},
        {"GrokAccountChanged", account_changed},
    };
    // The whole family is a matter of setup, so its names need no rows, and a new one with this
    // start is covered at once.
    if (name.starts_with("GatewayEndpoint")) return setup;
    const Kind* found = std::ranges::find(kKinds, name, &Kind::name);
    return found == std::end(kKinds) ? temporary : found->trouble;
}

// Narrows an error down for a model request. "ReplaceIndeterminate" becomes
// "CredentialRefreshPersistenceUncertain" and "SessionChanged" becomes
// "CredentialAuthorityChanged"; except for the names kept as they are, the details of the first
// error are dropped.
Error request_error(Error error) {
    constexpr std::string_view kAsTheyAre[] = {"Cancelled", "OutOfMemory", "GoogleSignInRequired",
                                               "ClientIdMissing", "GoogleClientNotConfigured"};
    // These go through with their details. Without this GoogleSignInRequired would lose its name
    // below, and Cancelled would look like a temporary failure.
    if (std::ranges::find(kAsTheyAre, error.name) != std::end(kAsTheyAre)) return error;
    // Has to come before the sorting, which would turn GoogleSessionTooLarge into a storage error
    // and an unlisted GoogleSession name into a temporary one. The text for a damaged session
    // tells the person to sign in again.
    if (error.name.starts_with("GoogleSession") || error == "InvalidGoogleSession")
        return {"GoogleSessionDamaged", {}};
    switch (credential_trouble(error.name)) {
        case CredentialTrouble::temporary: return {"CredentialTemporarilyUnavailable", {}};
        // The one kind that yields a default Error instead of a name, so the caller has to handle
        // it apart. "InvalidGrant" ends here, for one.
        case CredentialTrouble::sign_in_again: return {};
        case CredentialTrouble::setup: return {"CredentialStorageUnavailable", {}};
        case CredentialTrouble::not_saved: return {"CredentialRefreshPersistenceUncertain", {}};
        case CredentialTrouble::account_changed: break;
    }
    return {"CredentialAuthorityChanged", {}};
}

std::string selected_key_text(bool in_terminal) {
    return fmt::format(
        "The selected stored API key could not be read from profile file. {} to choose an available "
        "credential; no other credential was selected.",
        in_terminal ? "Run /provider" : "Start zelk and open /provider");
}

// Where a person finds the connection in order to change it: the mod that brought it, or the
// user's settings. Null stands for a connection that wasn't found, and then both are named.
std::string connection_place(const config::Connection* connection) {
    if (connection && connection->mod) return "mod " + printable(connection->mod->name);
    return config::user_settings_label() + (connection ? "" : " or its mod");
}

std::string failed_credential_text(const ProviderRef& provider, const config::Settings& settings,
                                   std::optional<CredentialSource> selected, std::string_view error_name) {
    // Each text goes on directly after the label, hence the colon or the blank in front.
    constexpr Row kFailures[] = {
        {"CredentialStorageUnavailable",
         ": Saved credential storage is unavailable.\nCheck credential storage, then press enter to retry."},
        {"CredentialRefreshPersistenceUncertain",
         " refresh could not be saved.\npress enter to sign in again."},
        {"CredentialAuthorityChanged",
         " account or team changed during refresh.\nReview authentication before retrying."}};
    // What the caller passes goes before the choice in the settings.
    if (!selected) selected = settings.credential_source;
    // Has to come before the search: kFailures has no row for the StoredKey errors, so they would
    // end in an empty text.
    if (selected == CredentialSource::stored_key && error_name.starts_with("StoredKey"))
        return selected_key_text(true);
    const Row* failure = std::ranges::find(kFailures, error_name, &Row::name);
    const auto account = account_for(provider.kind);
    // A connection from the settings has no account, so there is no text for it here even when the
    // error has a row.
    if (failure == std::end(kFailures) || !account) return {};
    // A selected source counts only if it belongs to this provider. With Grok selected while Codex
    // failed, the label comes from the Codex account and not from Grok.
    const CredentialSource source =
        selected && provider_of(*selected) == provider.kind ? *selected : source_of(*account);
    // With the Codex subscription and a refresh that wasn't saved, it starts "Codex subscription
    // refresh could not be saved." and ends "Your prompt is saved."
    return fmt::format("{}{} Your prompt is saved.", credential_label(source, settings), failure->text);
}

// A name without a text still gives an error with that name, only with an empty detail.
Error credential_error(std::string_view name) { return {name, credential_error_text(name)}; }

std::string missing_credential_text(const ProviderRef& provider, const config::Settings& settings,
                                    std::optional<CredentialSource> selected, bool in_terminal,
                                    std::string_view conversation) {
    // Unlike failed_credential_text, this doesn't ask the settings for a choice: with nothing
    // passed in, the provider alone decides.
    if (!selected) selected = only_source(provider.kind);
    // An unknown gateway goes before the selected source, because telling somebody to set a key
    // wouldn't help where there is no address to use it with.
    if (!selected || (provider.kind == ProviderKind::gateway && !knows_gateway(settings)))
        return gateway_text(in_terminal, settings, conversation);
    // A selected source isn't silently replaced by another one that lies ready, and many of these
    // texts say so. Somebody who has a second key can tell from them why it wasn't used.
    switch (*selected) {
        case CredentialSource::brantel_oidc_token:
            return "BRANTEL_OIDC_TOKEN is selected but unavailable. Set BRANTEL_OIDC_TOKEN before starting "
                   "zelk; no other credential was selected.";
        case CredentialSource::sorvane_api_key:
            return "SORVANE_API_KEY is selected but unavailable. Set SORVANE_API_KEY before starting zelk; "
                   "no other credential was selected.";
        case CredentialSource::zelk_login:
            return "zelk login is selected but unavailable. Run " +
                   std::string(in_terminal ? "/login" : "zelk login") +
                   " to reconnect; no other credential was selected.";
        case CredentialSource::stored_key:
            return "A stored API key is selected but unavailable. " +
                   std::string(in_terminal ? "Run /provider" : "Start zelk and open /provider") +
                   " to choose an available credential; no other credential was selected.";
        case CredentialSource::chatgpt_subscription:
            return in_terminal
                       ? "Codex needs a subscription login. Run /login codex."
                       : "zelk needs a Codex subscription login for this model. Run zelk login codex.";
        case CredentialSource::grok_subscription:
            return in_terminal ? "Grok needs a subscription login. Run /login grok."
                               : "zelk needs a Grok subscription login for this model. Run zelk login grok.";
        case CredentialSource::gemini_api_key:
            return "Gemini API key is unavailable. Set GEMINI_API_KEY; no other credential was selected.";
        case CredentialSource::google_subscription:
            return "Google AI Ultra plan is not signed in; no other credential was selected.";
        // There is no credential here that the person could renew, so the general text for the
        // gateway is used.
        case CredentialSource::host_managed: return gateway_text(in_terminal, settings, conversation);
        case CredentialSource::configured: break;
    }
    return "The configured provider credential is unavailable. Check the connection's auth in " +
           connection_place(config::find_connection(settings.connections, provider.connection)) +
           "; no other provider was selected.";
}

}  // namespace zelk::providers
