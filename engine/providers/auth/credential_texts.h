#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/config/settings.h"
#include "engine/conversation/choices.h"

// What people read when a credential is missing or of no use.
namespace zelk::providers {

// "SORVANE_API_KEY", "zelk login", "Codex subscription"…
std::string_view credential_label(CredentialSource source, const config::Settings& settings);

// "Codex subscription authentication failed · HTTP 401 · Reconnect Codex through /login to repair this
// source."
std::string refused_credential_text(CredentialSource source, const config::Settings& settings);

// The sentence for an error that resolve_provider_credential answers; empty for others.
std::string credential_error_text(std::string_view error_name);
Error credential_error(std::string_view name);  // with its sentence

// What kind of trouble an error with a credential is.
enum class CredentialTrouble { temporary, sign_in_again, setup, not_saved, account_changed };
CredentialTrouble credential_trouble(std::string_view error_name);
// The error of a person's login as requests tell it; without a name where there is no credential any more.
Error request_error(Error error);

// What the user can do when there is no credential for the provider. `selected`: the only source that
// counted. In the terminal the ways out are slash commands.
std::string missing_credential_text(const ProviderRef& provider, const config::Settings& settings,
                                    std::optional<CredentialSource> selected, bool in_terminal);

}  // namespace zelk::providers
