#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "background/providers/providers.h"
#include "engine/conversation/choices.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/probe.h"
#include "engine/providers/auth/teams.h"
#include "engine/tui/menus/list_view.h"

// What there is to choose from about accounts: lists without colours, and what their entries stand for.
namespace zelk::tui {

// What the lists say of the machine and the session. Reading it takes a few files, no network.
struct AccountFacts {
    providers::CredentialSummary found{};
    ProviderRef provider;                    // of the session
    std::optional<CredentialSource> in_use;  // none: it has no credential
    bool has_gateway{};                      // this build, or the settings, know one
    bool chosen_works{};                     // the provider of new ones, where this has another
    bool has_team{};                         // that requests are billed to
    struct Connection {
        std::string id, base_url;
    };
    std::vector<Connection> connections;  // of the settings
    std::vector<std::string> names;       // of credentials, by source

    bool has(CredentialSource source) const {
        return found[static_cast<size_t>(source)] == providers::Presence::stored;
    }
    bool connected() const;  // to anything
};
AccountFacts look_at_accounts(const ProviderRef& provider, const config::Settings& settings,
                              const Cancel& cancel);

std::string provider_name(const ProviderRef& provider);  // "Codex subscription", or the connection's id

enum class SetupStep : uint64_t { connections, provider, team, credential };
ListView setup_list(const AccountFacts& facts);

// The ways to a model. Where no gateway is known, its key is of no use and the last three stand in its place.
enum class ConnectStep : uint64_t {
    brantel,
    google,
    gemini_key,
    codex,
    grok,
    sorvane_key,
    openrouter,
    known_key,
    local_server
};
std::vector<ConnectStep> connect_steps();         // those that this build has, in the order of all lists
std::string_view connect_offer(ConnectStep way);  // "Sign in with Codex"
std::optional<providers::Account> account_of(ConnectStep way);
ListView connection_list(const AccountFacts& facts);

// Which providers of the catalogue take a key, or are servers on this computer.
std::vector<const background::KnownProvider*> providers_for(ConnectStep way);
ListView known_list(ConnectStep way, const AccountFacts& facts);  // an entry's value: its id

// An entry's value: its kind, or the id of a connection.
ListView provider_list(const AccountFacts& facts);
ProviderRef chosen_provider(const ListView::Item& item);

// An entry's value: its source, or kAutomatic.
constexpr uint64_t kAutomatic = 99;
ListView credential_list(const AccountFacts& facts);

std::string team_name(const providers::Team& team);  // "Research (research)"
ListView team_list(std::span<const providers::Team> teams, std::optional<size_t> current);

}  // namespace zelk::tui
