#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/config/settings.h"
#include "engine/conversation/choices.h"

// What people read when a credential is missing or of no use.
namespace zelk::providers {

ProviderKind provider_of(CredentialSource source);  // whose models it opens

// The word of the one that a conversation may go on with, where this build can't reach the one that it used.
std::string provider_to_go_on_with(ProviderKind used, const config::Settings& settings);

// "SORVANE_API_KEY", "zelk login", "Codex subscription"…
std::string_view credential_label(CredentialSource source, const config::Settings& settings);

// "Codex subscription authentication failed · HTTP 401 · Reconnect Codex through /login to repair this
// source." Outside a session it is "zelk login" that repairs.
std::string refused_credential_text(CredentialSource source, const ProviderRef& provider,
                                    const config::Settings& settings, bool in_session = true);

// The sentence for an error that resolve_provider_credential answers; empty for others.
std::string credential_error_text(std::string_view error_name);
Error credential_error(std::string_view name);  // with its sentence

// What kind of trouble an error with a credential is.
enum class CredentialTrouble { temporary, sign_in_again, setup, not_saved, account_changed };
CredentialTrouble credential_trouble(std::string_view error_name);
// The error of a person's login as requests tell it; without a name where there is no credential any more.
Error request_error(Error error);

// Where the key that was chosen can't be read.
std::string selected_key_text(bool in_terminal);

// Where a connection's auth is declared: "~/.zelk/settings.json", "mod acme"; of none, both that it may be.
std::string connection_place(const config::Connection* connection);

// Which credential a request of a session couldn't have, why, and what becomes of the prompt. Empty for
// errors that have a sentence of their own.
std::string failed_credential_text(const ProviderRef& provider, const config::Settings& settings,
                                   std::optional<CredentialSource> selected, std::string_view error_name);

// What the user can do when there is no credential for the provider. `selected`: the only source that
// counted. In the terminal the ways out are slash commands. `conversation`: the id of one that wants this
// provider, and may go on with another.
std::string missing_credential_text(const ProviderRef& provider, const config::Settings& settings,
                                    std::optional<CredentialSource> selected, bool in_terminal,
                                    std::string_view conversation = {});

}  // namespace zelk::providers
