/*
 * Gathers what is known of credentials, connections and the session's provider into one snapshot,
 * and turns it into lists to choose from. look_at_accounts takes the snapshot, and the list
 * functions read it without changing it. Each entry carries a value by which the choice is
 * recognized later: the number of a step, the id of a connection or known provider, or a number
 * raised by one. The table kWays sets the order and wording of the ways to connect, and is_there
 * decides which of them are offered.
 */
#include "engine/tui/accounts/account_lists.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "background/sign_ins/sign_in.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/gateway/endpoint.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

using Source = CredentialSource;
using Item = ListView::Item;
using background::KnownProvider;

// The order of credential_list, which shows no other sources: a Gemini key, for one, doesn't
// appear there.
constexpr Source kGatewaySources[] = {Source::brantel_oidc_token, Source::sorvane_api_key, Source::zelk_login,
                                      Source::stored_key};

Item entry(std::string name, std::string_view state, uint64_t value) {
    return {.name = std::move(name), .cells = {{.text = std::string(state)}}, .value = value};
}
// Both step enums are based on uint64_t, and their number is the value as it stands:
// SetupStep::connections is 0. Nothing is added here, unlike in the lists of providers,
// credentials and teams.
template <typename Step>
Item step(std::string name, std::string_view state, Step value) {
    return entry(std::move(name), state, std::to_underlying(value));
}

std::string_view connected_word(bool yes) { return yes ? "connected" : "not connected"; }

ListView list_of(std::vector<Item> items, ListView::Words words = {}) {
    return {std::move(items), std::move(words), {}};
}

// One way to connect. Its source tells whether it is connected and, through account_of, which
// account it signs in to.
struct Way {
    ConnectStep step;
    std::string_view offer, name;    // to who has nothing yet, and among the connections
    std::optional<Source> source{};  // none: it leads to a connection of the settings
};
// The order of the rows is the order in the lists. Each ConnectStep needs a row here, since way_of
// reads what it finds without a test; a new step goes into both.
constexpr Way kWays[] = {
    {ConnectStep::openrouter, "Sign in with OpenRouter", "Sign in with OpenRouter"},
    {ConnectStep::known_key, "Add an API key", "Add an API key"},
    {ConnectStep::local_server, "Model server on this computer", "Model server on this computer"},
    {ConnectStep::brantel, "Sign in with Brantel", "Brantel account", Source::zelk_login},
    {ConnectStep::google, "Sign in with Google (AI Ultra)", "Sign in with Google (AI Ultra)",
     Source::google_subscription},
    {ConnectStep::gemini_key, "Gemini API key", "Gemini API key", Source::gemini_api_key},
    {ConnectStep::codex, "Sign in with Codex", "Codex subscription", Source::chatgpt_subscription},
    {ConnectStep::grok, "Sign in with Grok", "Grok subscription", Source::grok_subscription},
    {ConnectStep::sorvane_key, "Add an API key", "Sorvane API key", Source::stored_key}};

const Way& way_of(ConnectStep step) { return *std::ranges::find(kWays, step, &Way::step); }

// A step with an account needs an issuer for it, and the gateway doesn't matter. Of the others,
// the Gemini key is there in all cases. With a gateway sorvane_key joins it; without one known_key
// and local_server do, and openrouter if its sign-in can be made.
bool is_there(const Way& way, bool gateway) {
    if (const auto account = account_of(way.step)) return providers::issuer_of(*account).has_value();
    switch (way.step) {
        case ConnectStep::gemini_key: return true;
        case ConnectStep::sorvane_key: return gateway;
        case ConnectStep::openrouter: return !gateway && background::can_sign_in("openrouter");
        default: return !gateway;
    }
}

// A connection counts by its id, which has to be that of a known provider. One that the settings
// name differently isn't seen here, even if it has the same address.
bool is_any_connected(ConnectStep step, const AccountFacts& facts) {
    return std::ranges::any_of(providers_for(step), [&](const KnownProvider* known) {
        return contains(facts.connections, known->id, &AccountFacts::Connection::id);
    });
}

// Whether this build can get at its models; a key of Google's serves in all.
bool is_within_reach(ProviderKind kind, const AccountFacts& facts) {
    // For kinds with an account only: past the gateway and Google, `*account` is read without a
    // test. A stored credential is enough where no issuer is known.
    if (kind == ProviderKind::gateway) return facts.has_gateway;
    const auto account = providers::account_for(kind);
    return kind == ProviderKind::google || providers::issuer_of(*account) ||
           facts.has(providers::source_of(*account));
}

}  // namespace

// One of three is enough: the session has a credential, the provider for new ones has, or some
// credential is stored, even if it is for another provider. A connection in the settings doesn't
// count by itself.
bool AccountFacts::connected() const {
    return in_use || chosen_works || contains(found, providers::Presence::stored);
}

AccountFacts look_at_accounts(const ProviderRef& provider, const config::Settings& settings,
                              const Cancel& cancel) {
    AccountFacts facts{.found = providers::summarize_credentials(settings),
                       .provider = provider,
                       .has_gateway = providers::knows_gateway(settings)};
    const auto state = providers::credential_state(provider, settings, settings.credential_source, cancel);
    facts.in_use = state.source;
    // Looked up only if this session has no credential and the settings choose another provider.
    // So false can also mean that nobody asked.
    if (const auto& chosen = settings.provider;
        !facts.in_use && chosen && !chosen->is_same_provider(provider))
        facts.chosen_works =
            providers::credential_state(*chosen, settings, settings.credential_source, cancel)
                .source.has_value();
    facts.has_team = !state.team.empty();
    // Names are found by the number of the source, as `found` is, so those without a credential
    // get one too. Leaving one out would shift all that follow.
    for (size_t i = 0; i < facts.found.size(); ++i)
        facts.names.emplace_back(providers::credential_label(static_cast<Source>(i), settings));
    for (const config::Connection& connection : settings.connections)
        facts.connections.push_back({connection.id, connection.base_url});
    return facts;
}

std::string provider_name(const ProviderRef& provider) {
    constexpr auto kNames = enum_words<ProviderKind>({{ProviderKind::gateway, "Brantel Sorvane"},
                                                      {ProviderKind::codex, "Codex subscription"},
                                                      {ProviderKind::grok, "Grok subscription"},
                                                      {ProviderKind::google, "Google"},
                                                      {ProviderKind::connection, "Configured provider"}});
    // A connection goes by its id, made printable because it comes from the settings. Without an
    // id it gets the general name of its kind.
    const bool own = provider.kind == ProviderKind::connection && !provider.connection.empty();
    return own ? printable(provider.connection) : std::string(kNames[provider.kind]);
}

ListView setup_list(const AccountFacts& facts) {
    // A session can be set to the gateway where none is known; it then reads "not connected"
    // instead of showing the gateway's name.
    const bool reachable = facts.provider.kind != ProviderKind::gateway || facts.has_gateway;
    std::vector<Item> items{
        step("Connections", connected_word(facts.connected()), SetupStep::connections),
        step("Model provider", reachable ? provider_name(facts.provider) : "not connected",
             SetupStep::provider)};
    // This row comes and goes with the gateway, so "Credential source" is the fourth entry or the
    // third. Choices have to go by value, not by place.
    if (facts.has_gateway)
        items.push_back(step("Brantel team",
                             !facts.has(Source::zelk_login) ? "sign in to manage"
                             : facts.has_team               ? "selected"
                                                            : "choose a team",
                             SetupStep::team));
    items.push_back(step("Credential source",
                         facts.in_use ? facts.names[static_cast<size_t>(*facts.in_use)] : "not connected",
                         SetupStep::credential));
    return list_of(std::move(items));
}

std::vector<ConnectStep> connect_steps() {
    // The catalogue must have an entry with this id, as the result is read without a test. It is
    // asked once and the answer serves for all rows.
    const bool gateway = background::is_offered(*background::known_provider("gateway"));
    std::vector<ConnectStep> steps;
    for (const Way& way : kWays)
        if (is_there(way, gateway)) steps.push_back(way.step);
    return steps;
}

std::string_view connect_offer(ConnectStep step) { return way_of(step).offer; }

// None in two cases: the way has no source, as with openrouter, or its source belongs to no
// account.
std::optional<providers::Account> account_of(ConnectStep step) {
    const auto source = way_of(step).source;
    return source ? providers::account_of(*source) : std::nullopt;
}

ListView connection_list(const AccountFacts& facts) {
    std::vector<Item> items;
    for (const ConnectStep wanted : connect_steps()) {
        const Way& way = way_of(wanted);
        // A way with a source is connected if that credential is stored. OpenRouter is looked up
        // by its own id, because providers_for would answer with all providers that need a key,
        // and a connection to another of them would make it look connected.
        const bool connected = way.source ? facts.has(*way.source)
                               : wanted == ConnectStep::openrouter
                                   ? contains(facts.connections, "openrouter", &AccountFacts::Connection::id)
                                   : is_any_connected(wanted, facts);
        std::string_view name = way.name, state = connected_word(connected);
        if (wanted == ConnectStep::google && connected) name = "Google AI Ultra plan";
        // A key from the environment isn't a stored one, so `connected` is false for it; it gets a
        // word of its own instead of "not configured".
        if (wanted == ConnectStep::sorvane_key)
            state = connected                            ? "stored"
                    : facts.has(Source::sorvane_api_key) ? "environment"
                                                         : "not configured";
        items.push_back(step(std::string(name), state, wanted));
    }
    return list_of(std::move(items));
}

// Every step but local_server gets the providers that need a key, so callers pass only steps for
// which that makes sense. A local server with a sign-in is left out. The pointers lead into the
// catalogue.
std::vector<const KnownProvider*> providers_for(ConnectStep step) {
    std::vector<const KnownProvider*> found;
    for (const KnownProvider& known : background::known_providers())
        if (step == ConnectStep::local_server ? known.is_local() && !known.signs_in()
                                              : known.needs_key() && background::is_offered(known))
            found.push_back(&known);
    return found;
}

ListView known_list(ConnectStep step, const AccountFacts& facts) {
    std::vector<Item> items;
    for (const KnownProvider* known : providers_for(step)) {
        const std::string id(known->id);
        // If the settings have a connection with this id, its own address is shown, which may
        // differ from the catalogue's.
        const auto there = std::ranges::find(facts.connections, id, &AccountFacts::Connection::id);
        const bool connected = there != facts.connections.end();
        items.push_back({.name = std::string(known->label),
                         .cells = {{.text = connected ? "connected" : ""},
                                   {.text = connected ? there->base_url : std::string(known->base_url),
                                    .look = &Theme::dim}},
                         .value = id,
                         .aliases = {id}});
    }
    return list_of(std::move(items), {.not_found = "No such provider is known"});
}

ListView provider_list(const AccountFacts& facts) {
    std::vector<Item> items;
    // Both kind and connection have to match for "current", since two connections differ only in
    // their id.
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
    // The value is the kind's number plus one, so kind 2 is stored as 3 and chosen_provider gets 2
    // back. Kinds that this build can't reach are left out.
    for (const Row& row :
         {Row{ProviderKind::gateway, "Brantel account or Sorvane billing"},
          Row{ProviderKind::google, "Google AI Ultra plan or Gemini API key"},
          Row{ProviderKind::codex, "ChatGPT Plus, Pro, Business, Enterprise, or Edu subscription"},
          Row{ProviderKind::grok, "SuperGrok or X Premium subscription"}})
        if (is_within_reach(row.kind, facts))
            add({.kind = row.kind}, row.description, std::to_underlying(row.kind) + uint64_t(1));
    for (const AccountFacts::Connection& connection : facts.connections)
        add({.kind = ProviderKind::connection, .connection = connection.id}, "settings", connection.id);
    return list_of(std::move(items), {.none = "No providers available"});
}

// Takes only items of provider_list. The type of the value decides: text is the id of a
// connection, a number is a kind raised by one. The one taken off here has to match the one added
// there.
ProviderRef chosen_provider(const Item& item) {
    if (const auto* id = std::get_if<std::string>(&item.value))
        return {.kind = ProviderKind::connection, .connection = *id};
    return {.kind = static_cast<ProviderKind>(std::get<uint64_t>(item.value) - 1)};
}

// Values are the source's number plus one, which must stay below kAutomatic, 99, or a source could
// be taken for the automatic choice.
ListView credential_list(const AccountFacts& facts) {
    std::vector<Item> items;
    for (Source source : kGatewaySources)
        if (facts.has(source))
            items.push_back(entry(facts.names[static_cast<size_t>(source)],
                                  facts.in_use == source ? "current" : "available",
                                  static_cast<uint64_t>(source) + 1));
    // Added whatever is stored, so the person can go back to the automatic choice even when no
    // source is listed.
    items.push_back(entry("Automatic", "use the first available source", kAutomatic));
    return list_of(std::move(items), {.none = "No credentials available"});
}

std::string team_name(const providers::Team& team) {
    return fmt::format("{} ({})", cut_printable(team.name, 256), printable(team.slug));
}

// The value is the place in `teams` plus one: the first team has 1, and whoever reads the choice
// takes one off and needs the teams in the same order.
ListView team_list(std::span<const providers::Team> teams, std::optional<size_t> current) {
    std::vector<Item> items;
    for (size_t i = 0; i < teams.size(); ++i) {
        std::string_view state = providers::team_label(teams[i]);
        // A team's own label comes first; "current" appears only where there is none. Without a
        // current team the comparison is false for all.
        if (state.empty() && current == i) state = "current";
        Item item = entry(printable(teams[i].name), state, i + 1);
        item.aliases.push_back(teams[i].slug);
        items.push_back(std::move(item));
    }
    return list_of(std::move(items),
                   {.none = "No Brantel teams available", .not_found = "No matching Brantel teams"});
}

}  // namespace zelk::tui
