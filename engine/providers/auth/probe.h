#pragma once
#include <array>
#include <optional>
#include <string>

#include "engine/providers/provider.h"

// What credentials there are, for screens and reports. No secret is kept and nothing is refreshed.
namespace zelk::providers {

enum class Presence { absent, stored, unusable };  // unusable: others could read it, or it is no credential
Presence probe_credential(CredentialSource source);

// By CredentialSource; host_managed and configured are always absent, and the gateway's where none is known.
using CredentialSummary = std::array<Presence, 10>;
CredentialSummary summarize_credentials(const config::Settings& settings);

// What requests to the provider would authenticate with now, as far as that is known without asking a server.
struct CredentialState {
    std::optional<CredentialSource> source;  // none: `help` says why, and what can be done
    bool expired{}, renewable{};             // a renewable one is renewed by the next request
    std::string team;                        // that requests to the gateway are billed to
    std::string connected;                   // "mine, Codex", or "none": whose credentials there are
    std::string help;
};
CredentialState credential_state(const ProviderRef& provider, const config::Settings& settings,
                                 std::optional<CredentialSource> pinned, const Cancel& cancel,
                                 bool in_terminal = false);  // `help` names slash commands

// How a credential relates to the one in use: another login ends what runs with the old one.
enum class SameLogin { same, new_token, other };
SameLogin compare_login(const ResolvedCredential& now, const ResolvedCredential& next);

}  // namespace zelk::providers
