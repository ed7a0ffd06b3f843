#include "engine/tui/accounts/account_lists.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

using Source = CredentialSource;
using Item = ListView::Item;

constexpr Source kGatewaySources[] = {Source::brantel_oidc_token, Source::sorvane_api_key, Source::zelk_login,
                                      Source::stored_key};

Item entry(std::string name, std::string_view state, uint64_t value) {
    return {.name = std::move(name), .cells = {{.text = std::string(state)}}, .value = value};
}
template <typename Step>
Item step(std::string name, std::string_view state, Step value) {
    return entry(std::move(name), state, std::to_underlying(value));
}

std::string_view connected_word(bool yes) { return yes ? "connected" : "not connected"; }

ListView list_of(std::vector<Item> items, ListView::Words words = {}) {
    return {std::move(items), std::move(words), {}};
}

}  // namespace

bool AccountFacts::connected() const {
    return std::ranges::find(found, providers::Presence::stored) != found.end();
}

AccountFacts look_at_accounts(const ProviderRef& provider, const config::Settings& settings,
                              const Cancel& cancel) {
    AccountFacts facts{.found = providers::summarize_credentials(), .provider = provider};
    const auto state = providers::credential_state(provider, settings, settings.credential_source, cancel);
    facts.in_use = state.source;
    facts.has_team = !state.team.empty();
    for (size_t i = 0; i < facts.found.size(); ++i)
        facts.names.emplace_back(providers::credential_label(static_cast<Source>(i), settings));
    for (const config::Connection& connection : settings.connections)
        facts.connections.push_back(connection.id);
    return facts;
}

std::string provider_name(const ProviderRef& provider) {
    constexpr auto kNames = enum_words<ProviderKind>({{ProviderKind::gateway, "Brantel Sorvane"},
                                                      {ProviderKind::codex, "Codex subscription"},
                                                      {ProviderKind::grok, "Grok subscription"},
                                                      {ProviderKind::google, "Google"},
                                                      {ProviderKind::connection, "Configured provider"}});
    const bool own = provider.kind == ProviderKind::connection && !provider.connection.empty();
    return own ? printable(provider.connection) : std::string(kNames[provider.kind]);
}

ListView setup_list(const AccountFacts& facts) {
    return list_of({step("Connections", connected_word(facts.connected()), SetupStep::connections),
                    step("Model provider", provider_name(facts.provider), SetupStep::provider),
                    step("Brantel team",
                         !facts.has(Source::zelk_login) ? "sign in to manage"
                         : facts.has_team               ? "selected"
                                                        : "choose a team",
                         SetupStep::team),
                    step("Credential source",
                         facts.in_use ? facts.names[static_cast<size_t>(*facts.in_use)] : "not connected",
                         SetupStep::credential)});
}

ListView connection_list(const AccountFacts& facts) {
    const bool google = facts.has(Source::google_subscription);
    return list_of(
        {step("Brantel account", connected_word(facts.has(Source::zelk_login)), ConnectStep::brantel),
         step("Codex subscription", connected_word(facts.has(Source::chatgpt_subscription)),
              ConnectStep::codex),
         step("Grok subscription", connected_word(facts.has(Source::grok_subscription)), ConnectStep::grok),
         step(google ? "Google AI Ultra plan" : "Sign in with Google (AI Ultra)", connected_word(google),
              ConnectStep::google),
         step("Gemini API key", connected_word(facts.has(Source::gemini_api_key)), ConnectStep::gemini_key),
         step("Sorvane API key",
              facts.has(Source::stored_key)        ? "stored"
              : facts.has(Source::sorvane_api_key) ? "environment"
                                                   : "not configured",
              ConnectStep::sorvane_key)});
}

ListView provider_list(const AccountFacts& facts) {
    std::vector<Item> items;
    auto add = [&](const ProviderRef& provider, std::string_view description, ListView::Value value) {
        const bool current =
            provider.kind == facts.provider.kind && provider.connection == facts.provider.connection;
        items.push_back({.name = provider_name(provider),
                         .cells = {{.text = current ? "current" : "available"},
                                   {.text = std::string(description), .look = &Theme::dim}},
                         .value = std::move(value)});
    };
    struct Row {
        ProviderKind kind;
        std::string_view description;
    };
    for (const Row& row :
         {Row{ProviderKind::gateway, "Brantel account or Sorvane billing"},
          Row{ProviderKind::google, "Google AI Ultra plan or Gemini API key"},
          Row{ProviderKind::codex, "ChatGPT Plus, Pro, Business, Enterprise, or Edu subscription"},
          Row{ProviderKind::grok, "SuperGrok or X Premium subscription"}})
        add({.kind = row.kind}, row.description, std::to_underlying(row.kind) + uint64_t(1));
    for (const std::string& id : facts.connections)
        add({.kind = ProviderKind::connection, .connection = id}, "settings", id);
    return list_of(std::move(items), {.none = "No providers available"});
}

ProviderRef chosen_provider(const Item& item) {
    if (const auto* id = std::get_if<std::string>(&item.value))
        return {.kind = ProviderKind::connection, .connection = *id};
    return {.kind = static_cast<ProviderKind>(std::get<uint64_t>(item.value) - 1)};
}

ListView credential_list(const AccountFacts& facts) {
    std::vector<Item> items;
    for (Source source : kGatewaySources)
        if (facts.has(source))
            items.push_back(entry(facts.names[static_cast<size_t>(source)],
                                  facts.in_use == source ? "current" : "available",
                                  static_cast<uint64_t>(source) + 1));
    items.push_back(entry("Automatic", "use the first available source", kAutomatic));
    return list_of(std::move(items), {.none = "No credentials available"});
}

std::string team_name(const providers::Team& team) {
    return fmt::format("{} ({})", cut_printable(team.name, 256), printable(team.slug));
}

ListView team_list(std::span<const providers::Team> teams, std::optional<size_t> current) {
    std::vector<Item> items;
    for (size_t i = 0; i < teams.size(); ++i) {
        std::string_view state = providers::team_label(teams[i]);
        if (state.empty() && current == i) state = "current";
        Item item = entry(printable(teams[i].name), state, i + 1);
        item.aliases.push_back(teams[i].slug);
        items.push_back(std::move(item));
    }
    return list_of(std::move(items),
                   {.none = "No Brantel teams available", .not_found = "No matching Brantel teams"});
}

}  // namespace zelk::tui
