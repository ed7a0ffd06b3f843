/*
 * Runs the commands for signing in, signing out and choosing a provider, and builds the words that
 * the palette offers behind them. The words are made afresh on each call from what AccountDesk
 * holds at that moment; until its facts or teams are there, an inert word stands in, and the desk
 * renews the list when they arrive. The lists for login and provider share one tree of accounts,
 * to which the second adds the connections of the settings. A command line that may come back
 * later goes through without_key, which cuts off a typed key.
 */
#include "engine/tui/accounts/account_commands.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "engine/config/active_settings.h"
#include "engine/config/mods/installed.h"
#include "engine/providers/auth/account_words.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/face.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {
namespace {

// Made anew for each command, with the id of the agent that is shown when the command starts.
Accounts accounts(Face& face) { return {face, face.agents.shown_id()}; }

std::string marked(std::string detail, bool current) {
    if (!current) return detail;
    return detail.empty() ? "current" : detail + " · current";
}

// Only the composer's text is lowered, so `words` has to be in lower case already.
bool is_typing(Face& face, std::string_view words) {
    return lower_ascii(face.agents.shown().prompt().composer().shown()).contains(words);
}

// The teams of who is signed in, once somebody gets that far.
std::vector<PaletteWord> team_words(Face& face, const AccountFacts& facts) {
    // The blank after the word matters: "/login brantel oauth" asks for nothing yet, and one more
    // space does. Asking earlier would start a job for teams that nobody has got to.
    if (!facts.has(CredentialSource::zelk_login) || !is_typing(face, " oauth ")) return {};
    auto& desk = face.kept<AccountDesk>();
    const auto* teams = desk.teams();
    if (!teams) return {{.name = "loading teams...", .detail = {}, .inert = true}};
    std::vector<PaletteWord> words;
    for (size_t i = 0; i < teams->size(); ++i) {
        const providers::Team& team = (*teams)[i];
        // The desk may know a current team while a key is in use; the team is marked only if the
        // sign-in is what the session uses.
        const bool current = desk.team() == i && facts.in_use == CredentialSource::zelk_login;
        const std::string_view state = providers::team_label(team);
        // What is typed is the slug. A label of the team takes the place of the word "current" in
        // the detail, but the flag is still set.
        words.push_back({.name = team.slug,
                         .detail = state.empty() ? marked(printable(team.name), current)
                                                 : printable(team.name) + " · " + std::string(state),
                         .current = current});
    }
    return words;
}

std::vector<PaletteWord> key_words(const AccountFacts& facts) {
    using enum CredentialSource;
    std::vector<PaletteWord> words;
    // A source without a credential adds no word, so the list can shrink to "new", which is there
    // in all cases.
    auto add = [&](std::string name, std::string detail, CredentialSource source) {
        const bool current = facts.in_use == source;
        if (facts.has(source))
            words.push_back(
                {.name = std::move(name), .detail = marked(std::move(detail), current), .current = current});
    };
    add("env", "SORVANE_API_KEY", sorvane_api_key);
    add("saved", "saved by zelk", stored_key);
    words.push_back({.name = "new", .detail = "paste a key"});
    return words;
}

// Account, way to sign in, and what that leads to, with what is in use now.
std::vector<PaletteWord> ways_in(Face& face) {
    using enum CredentialSource;
    // Null only until the first look has ended. After that the last facts come back at once, even
    // while a newer look is under way.
    const AccountFacts* facts = face.kept<AccountDesk>().facts();
    if (!facts) return {{.name = "checking credentials...", .detail = {}, .inert = true}};
    const auto used = facts->in_use;
    auto is = [&](std::initializer_list<CredentialSource> sources) {
        return used && std::ranges::find(sources, *used) != sources.end();
    };
    // Two sources count as oauth and two as api-key, and one of these four in use makes the whole
    // brantel word current.
    const bool own = is({zelk_login, brantel_oidc_token}), key = is({sorvane_api_key, stored_key});
    const bool plan = is({google_subscription}), gemini = is({gemini_api_key});
    const bool has_plan = facts->has(google_subscription);
    std::vector<PaletteWord> words{
        {.name = "brantel",
         .detail = marked("", own || key),
         .current = own || key,
         .next =
             {{.name = "oauth", .detail = marked("", own), .current = own, .next = team_words(face, *facts)},
              {.name = "api-key", .detail = marked("", key), .current = key, .next = key_words(*facts)}}},
        {.name = "google",
         .detail = plan     ? "Google AI Ultra plan · current"
                   : gemini ? "Gemini API key · current"
                            : "",
         .current = plan || gemini,
         .next = {{.name = "plan",
                   .detail =
                       has_plan ? marked("Google AI Ultra plan", plan) : "Sign in with Google (AI Ultra)",
                   .current = plan},
                  {.name = "api-key", .detail = marked("Gemini API key", gemini), .current = gemini}}},
        {.name = "codex",
         .detail = marked("", is({chatgpt_subscription})),
         .current = is({chatgpt_subscription})},
        {.name = "grok", .detail = marked("", is({grok_subscription})), .current = is({grok_subscription})}};
    // What this build can't do isn't offered, but for what somebody has from elsewhere.
    const std::vector<ConnectStep> steps = connect_steps();
    // An account stays if a connect step leads to it or if it is in use now, so that the current
    // one can't vanish from the list. Google stays in any case, because its API key works without
    // a sign-in.
    std::erase_if(words, [&](const PaletteWord& word) {
        const auto account = providers::parse_account(word.name);
        return !word.current && account != providers::Account::google &&
               std::ranges::none_of(steps, [&](ConnectStep step) { return account_of(step) == account; });
    });
    return words;
}

}  // namespace

void run_login(Face& face, std::string_view argument) { accounts(face).log_in(argument); }
void run_logout(Face& face, std::string_view argument) { accounts(face).log_out(argument); }
void run_provider(Face& face, std::string_view argument) { accounts(face).choose_provider(argument); }

// Only the commands that take a key are changed. Behind "api-key" everything but env, saved or new
// is taken for a key: "/login brantel api-key abc" comes back as "/login brantel api-key", while
// "/login brantel api-key saved" keeps its last word. Lowering ASCII letters keeps the length, so
// a position found in the lowered copy fits the line itself. What is left still passes through
// redact_secrets.
std::string without_key(const CommandLine& command, std::string_view line) {
    if (command.command->run != run_login && command.command->run != run_provider) return std::string(line);
    constexpr std::string_view kWay = "api-key";
    const size_t way = lower_ascii(line).find(kWay);
    if (way != line.npos &&
        !is_one_of(lower_ascii(trim(line.substr(way + kWay.size()))), {"env", "saved", "new"}))
        line = line.substr(0, way + kWay.size());
    return redact_secrets(line);
}

std::vector<PaletteWord> login_words(Face& face) { return ways_in(face); }

// A fixed list that asks the desk for nothing, so it is there at once and shows the accounts
// whether or not somebody is signed in.
std::vector<PaletteWord> logout_words(Face&) {
    return {{.name = "brantel", .detail = "Brantel account"},
            {.name = "google",
             .detail = "on this device",
             .next = {{.name = "--disconnect", .detail = "from your Google Account, everywhere"}}},
            {.name = "codex", .detail = "Codex subscription"},
            {.name = "grok", .detail = "Grok subscription"}};
}

std::vector<PaletteWord> provider_words(Face& face) {
    std::vector<PaletteWord> words = ways_in(face);
    const AccountFacts* facts = face.kept<AccountDesk>().facts();
    // Until the facts are there, the list is just the word that says so, without the connections.
    if (!facts) return words;
    const ProviderRef now = face.agents.shown().model().provider;
    const auto settings = face.settings->now();
    for (const config::Connection& connection : settings->settings.connections) {
        // All connections share one kind, so the id has to match as well.
        const bool current = now.kind == ProviderKind::connection && now.connection == connection.id;
        words.push_back({.name = printable(connection.id),
                         .detail = marked(
                             connection.mod ? "mod " + printable(connection.mod->name) : "settings", current),
                         .current = current});
    }
    return words;
}

}  // namespace zelk::tui
