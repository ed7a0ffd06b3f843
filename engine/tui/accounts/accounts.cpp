#include "engine/tui/accounts/accounts.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/connections.h"
#include "engine/config/launch_options.h"
#include "engine/config/service.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/tui/accounts/key_screen.h"
#include "engine/tui/accounts/sign_in_screen.h"
#include "engine/tui/accounts/sign_in_words.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {
namespace {

using providers::Account;
using providers::Team;
using Source = CredentialSource;

std::string named(const Team& team) { return printable(fmt::format("{} ({})", team.name, team.slug)); }

// A list from which escape leads back to the one before.
class NextMenu : public Menu {
public:
    NextMenu(std::string_view title, ListView list, Choose choose, std::function<void()> back)
        : Menu(title, std::move(list), std::move(choose)), back_(std::move(back)) {}
    bool key(const Key& key) override {
        const bool taken = Menu::key(key);
        if (closed && key.kind == Key::Kind::escape && back_) back_();
        return taken;
    }

private:
    std::function<void()> back_;
};

// Teams that could be used before and can't be with the new login.
std::string lost_teams(const std::vector<Team>& before, const std::vector<Team>& now, size_t& count) {
    std::string text;
    for (const Team& old : before) {
        const auto found = std::ranges::find(now, old.id, &Team::id);
        if (old.access != Team::Access::usable || (found != now.end() && found->selectable())) continue;
        text += fmt::format("{}{}: {}", count++ ? "; " : "", named(old),
                            found == now.end() ? "not in the team list" : providers::team_label(*found));
    }
    return text;
}

}  // namespace

AgentTab& Accounts::tab() const {
    AgentTab* mine = face_.agents.find(agent_);
    return mine ? *mine : face_.agents.shown();
}

void Accounts::say(Tone tone, std::string_view about, std::string_view text, std::string_view extra) const {
    tui::say(tab(), tone, about, text, extra);
}

void Accounts::later(const char* name, std::function<Jobs::Done(const Cancel&)> work) const {
    auto started = face_.jobs.start(
        name, [work = std::move(work)](const Jobs::Running& running) { return work(running); });
    if (!started) say(Tone::error, "auth", "zelk could not start a background task. Try again.");
}

bool Accounts::busy() const {
    if (!tab().waiting_prompts().empty()) return true;
    return tab().running() && !turn_waits_for(tab().model().provider.kind);
}

bool Accounts::turn_waits_for(ProviderKind provider) const {
    const auto& trouble = tab().status().trouble;
    return tab().needs_person() && trouble && trouble->need == agent::TurnFailureKind::sign_in &&
           tab().model().provider.kind == provider;
}

// With the credential that there is now, whoever's it is: the person chose it for this turn.
void Accounts::continue_turn() const { tab().set_model(tab().model()); }

void Accounts::log_in(std::string_view argument) const {
    if (face_.launch.host_managed) return say(Tone::info, "auth", "Authentication is managed by the host.");
    if (face_.settings->now()->settings.gateway_endpoint)
        say(Tone::info, "auth",
            "A gateway endpoint in " + config::user_settings_label() +
                " is in use; this sign-in applies once it is removed.");
    const std::vector<std::string_view> words = split(trim(argument), ' ');
    if (words[0].empty()) return open_setup();
    const auto account = providers::parse_account(words[0]);
    const bool takes_key = words.size() == 2 && equal_ignoring_case(words[1], "api-key");
    if (!account || words.size() > 2 || (words.size() == 2 && !takes_key))
        return say(Tone::warning, {}, "usage: /login [brantel|google|codex|grok] [api-key]");
    if (!takes_key) return sign_in(*account);
    if (*account == Account::codex || *account == Account::grok)
        return say(Tone::warning, {}, "/login: api-key works only with brantel or google");
    enter_key(*account == Account::google ? config::PastedKey::gemini : config::PastedKey::sorvane);
}

void Accounts::choose_provider(std::string_view argument) const {
    const std::string_view word = trim(argument);
    if (word.empty()) return open_providers();
    const auto account = providers::parse_account(word);
    auto named_provider = account ? ProviderRef{.kind = providers::kAccountProviders[*account]}
                                  : config::parse_provider(word).value_or(ProviderRef());
    const auto settings = face_.settings->now();
    const auto bound = config::bind_provider(named_provider, settings->settings.connections);
    if (!bound || (!account && named_provider.kind != ProviderKind::connection))
        return say(Tone::warning, "provider", config::unknown_provider_text(word));
    activate(*bound, std::nullopt);
}

void Accounts::open_list(const char* name, std::function<void(const AccountFacts&)> open) const {
    later(name,
          [open = std::move(open), provider = tab().model().provider,
           settings = face_.settings->now()](const Cancel& cancel) -> Jobs::Done {
              const AccountFacts facts = look_at_accounts(provider, settings->settings, cancel);
              return [open, facts] { open(facts); };
          });
}

void Accounts::open_setup() const {
    open_list("accounts", [*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            switch (static_cast<SetupStep>(std::get<uint64_t>(item.value))) {
                case SetupStep::connections: return open_connections();
                case SetupStep::provider: return open_providers();
                case SetupStep::team: return open_teams();
                case SetupStep::credential: return open_credentials();
            }
        };
        face_.layers.open(std::make_unique<Menu>("Setup", setup_list(facts), choose));
    });
}

void Accounts::open_connections() const {
    open_list("accounts", [*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            switch (static_cast<ConnectStep>(std::get<uint64_t>(item.value))) {
                case ConnectStep::brantel: return sign_in(Account::brantel);
                case ConnectStep::codex: return sign_in(Account::codex);
                case ConnectStep::grok: return sign_in(Account::grok);
                case ConnectStep::google: return sign_in(Account::google);
                case ConnectStep::gemini_key: return enter_key(config::PastedKey::gemini);
                case ConnectStep::sorvane_key: return enter_key(config::PastedKey::sorvane);
            }
        };
        face_.layers.open(std::make_unique<NextMenu>("Connections", connection_list(facts), choose,
                                                     [*this] { open_setup(); }));
    });
}

void Accounts::open_providers() const {
    open_list("providers", [*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            const auto settings = face_.settings->now();
            const auto bound = config::bind_provider(chosen_provider(item), settings->settings.connections);
            if (bound) return activate(*bound, std::nullopt);
            say(Tone::error, "provider",
                fmt::format("Configured provider {} is no longer defined. The current provider is unchanged.",
                            printable(item.name)));
        };
        face_.layers.open(std::make_unique<Menu>("Model provider", provider_list(facts), choose));
    });
}

void Accounts::open_credentials() const {
    open_list("credentials", [*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            const uint64_t value = std::get<uint64_t>(item.value);
            use_credential(value == kAutomatic ? std::nullopt
                                               : std::optional(static_cast<Source>(value - 1)));
        };
        face_.layers.open(std::make_unique<NextMenu>("Credential source", credential_list(facts), choose,
                                                     [*this] { open_setup(); }));
    });
}

void Accounts::open_teams() const {
    later("teams", [*this](const Cancel& cancel) -> Jobs::Done {
        auto login = std::make_shared<Result<providers::LoginTeams>>(providers::load_teams(cancel));
        return [*this, login] {
            if (*login && !(*login)->teams.empty())
                return offer_teams(std::move((*login)->teams), (*login)->current, (*login)->token);
            if (*login) return say(Tone::info, "auth", "No Brantel teams are available for this account.");
            trace("auth", "no teams: {}", (*login).error().name);
            say(Tone::error, "auth",
                (*login).error() == "NoSession"
                    ? "The zelk login session is no longer available. Sign in to change teams."
                    : "Could not load Brantel teams. The current team is unchanged.");
        };
    });
}

void Accounts::offer_teams(std::vector<Team> teams, std::optional<size_t> current,
                           const Secret& token) const {
    ListView list = team_list(teams, current);
    if (current) list.select(uint64_t(*current + 1));
    auto choose = [*this, teams, current, token](const ListView::Item& item) {
        const size_t place = std::get<uint64_t>(item.value) - 1;
        const Team& team = teams[place];
        if (team.access == Team::Access::refused) {
            say(Tone::error, "auth", providers::team_refusal(team));
            return offer_teams(teams, current, token);  // the list stays open
        }
        if (team.access != Team::Access::needs_sign_in) return choose_team(team, place == current, token);
        say(Tone::info, "auth",
            named(team) + (team.needs_sso ? " uses SAML single sign-on. Sign in with SSO on the Brantel "
                                            "page, then approve zelk. The "
                                            "current team stays until then; Esc cancels."
                                          : " needs you to sign in to it again. Sign in on the Brantel page, "
                                            "then approve zelk. The "
                                            "current team stays until then; Esc cancels."));
        sign_in(Account::brantel, TeamWish{team, teams});
    };
    face_.layers.open(std::make_unique<Menu>("Brantel team", std::move(list), choose));
}

void Accounts::sign_in(Account account, std::optional<TeamWish> wish) const {
    const ProviderKind provider = providers::kAccountProviders[account];
    const bool for_turn = turn_waits_for(provider);
    if (busy() && !for_turn)
        return say(Tone::warning, "auth",
                   fmt::format("{} sign-in is unavailable until active and queued work finishes.",
                               providers::kAccountNames[account]));
    auto ended = [*this, account, provider, wish](const Result<providers::SignedIn>& result) {
        if (result) return wish ? signed_in_to_team(*wish, *result) : signed_in(account, *result);
        trace("auth", "no sign-in to {}: {}", providers::kAccountNames[account], result.error().name);
        if (result.error() != "Cancelled")
            tab().transcript().add_notice(sign_in_failure(account, result.error(), turn_waits_for(provider)));
        else if (account == Account::google)
            say(Tone::info, "auth", "Sign-in was canceled.");
    };
    const providers::SignInWishes wishes{.team_id = wish ? wish->team.id : ""};
    later("sign in", [*this, account, wishes, ended](const Cancel& cancel) -> Jobs::Done {
        // What earlier sign-outs left to revoke at Google would end the new login as well.
        if (account == Account::google) (void)providers::sweep_sign_outs(account, {}, cancel);
        auto started = std::make_shared<Result<providers::SignIn>>(providers::SignIn::start(account, wishes));
        return [*this, account, ended, started] {
            if (!*started) return ended(std::unexpected(started->error()));
            face_.layers.open(
                std::make_unique<SignInScreen>(face_.loop, account, std::move(**started), ended));
        };
    });
}

void Accounts::sign_in_for_turn() const {
    if (const auto account = providers::account_for(tab().model().provider.kind)) sign_in(*account);
}

void Accounts::signed_in(Account account, const providers::SignedIn& result) const {
    const ProviderRef provider{.kind = providers::kAccountProviders[account]};
    const bool for_turn = turn_waits_for(provider.kind);
    if (account == Account::brantel) {
        if (result.teams.empty())
            return say(
                Tone::error, "auth",
                "Signed in to Brantel, but no Brantel teams could be loaded. The current credential is "
                "unchanged.");
        const auto team = std::ranges::find(result.teams, result.credential.team_id, &Team::id);
        std::optional<size_t> current;
        if (team != result.teams.end()) current = static_cast<size_t>(team - result.teams.begin());
        if (for_turn && current) {
            say(Tone::success, "auth", fmt::format("Using Brantel team {}.", named(*team)));
            return continue_turn();
        }
        say(Tone::success, "auth", "Signed in to Brantel. Choose a team to finish setup.");
        return offer_teams(result.teams, current, result.credential.token);
    }
    std::string text = fmt::format("Signed in with {}.", providers::kAccountNames[account]), extra;
    if (account == Account::google) {
        const std::string label = cut_end(printable(result.label), 256);
        text = label.empty() ? "Google AI Ultra plan connected."
                             : "Google AI Ultra plan connected (" + label + ").";
        if (!for_turn && !config::kGoogleTermsPage.empty())
            extra = "Requests follow the Gemini API Unpaid Services Terms: " +
                    std::string(config::kGoogleTermsPage);
    }
    say(Tone::success, "auth", text, extra);
    if (for_turn) return continue_turn();
    activate(provider, providers::source_of(account));
}

void Accounts::signed_in_to_team(const TeamWish& wish, const providers::SignedIn& result) const {
    const auto team = std::ranges::find(result.teams, wish.team.id, &Team::id);
    if (result.saved) {
        size_t count = 0;
        if (const std::string lost = lost_teams(wish.before, result.teams, count); count)
            say(Tone::warning, "auth",
                fmt::format("With the new login, zelk cannot use {} as before: {}.",
                            count == 1 ? "this team" : "these teams", lost));
        say(Tone::success, {}, fmt::format("Changed Brantel team to {}.", named(wish.team)));
        if (turn_waits_for(ProviderKind::gateway)) return continue_turn();
        return activate({}, Source::zelk_login);
    }
    std::string text = "The sign-in finished, but zelk kept the current team.";
    if (team == result.teams.end())
        text = fmt::format(
            "The sign-in finished, but that Brantel account has no team {}. Sign in with the "
            "account that belongs to the team. The current team is unchanged.",
            named(wish.team));
    else if (team->access == Team::Access::refused)
        text = providers::team_refusal(*team) + " The current team is unchanged.";
    else if (team->access == Team::Access::needs_sign_in)
        text = fmt::format(
            "The sign-in finished, but Brantel still limits {} for this login. Ask a team owner "
            "to check your {}access. The current team is unchanged.",
            named(*team), team->needs_sso ? "SAML " : "");
    say(Tone::error, "auth", text);
}

void Accounts::enter_key(config::PastedKey kind) const {
    const bool gemini = kind == config::PastedKey::gemini;
    auto entered = [*this, kind, gemini](Secret key) {
        later("save key", [*this, kind, gemini, key](const Cancel&) -> Jobs::Done {
            const bool saved = config::save_pasted_key(kind, key).has_value();
            return [*this, saved, gemini] {
                if (!saved) return say(Tone::error, "auth", "API key was not saved");
                say(Tone::success, "auth",
                    gemini ? "Saved Gemini API key to profile file." : "Saved API key to profile file.");
                const ProviderRef provider{.kind = gemini ? ProviderKind::google : ProviderKind::gateway};
                if (turn_waits_for(provider.kind)) return continue_turn();
                activate(provider, gemini ? Source::gemini_api_key : Source::stored_key);
            };
        });
    };
    face_.layers.open(std::make_unique<KeyScreen>(kind, entered));
}

void Accounts::choose_team(const Team& team, bool current, const Secret& token) const {
    if (busy())
        return say(Tone::info, "provider",
                   "Provider switching is unavailable until active and queued work finishes.");
    const bool own_endpoint = face_.settings->now()->settings.gateway_endpoint.has_value();
    later("team", [*this, team, current, token, own_endpoint](const Cancel& cancel) -> Jobs::Done {
        auto checked = std::make_shared<Team>(team);
        Result<void> saved;
        if (!own_endpoint) saved = providers::check_team(*checked, token, cancel);
        if (saved && checked->access != Team::Access::refused)
            saved = providers::save_team(*checked, token, cancel);
        return [*this, checked, current, saved] {
            if (checked->access == Team::Access::refused)
                return say(Tone::error, "auth", providers::team_refusal(*checked));
            if (!saved) {
                trace("auth", "the team stays: {}", saved.error().name);
                const bool changed = saved.error() == "NoSession" || saved.error() == "SessionChanged";
                return say(Tone::error, "auth",
                           changed ? "The zelk login session changed before the team could be saved."
                                   : "Could not change the Brantel team. The current team is unchanged.");
            }
            say(Tone::success, {},
                fmt::format("{} {}.", current ? "Using Brantel team" : "Changed Brantel team to",
                            named(*checked)));
            if (checked->access == Team::Access::busy)
                say(Tone::warning, "auth",
                    fmt::format(
                        "Sorvane is busy and didn't say whether {} may use it; zelk switched to it and "
                        "retries on your next prompt.",
                        named(*checked)));
            if (turn_waits_for(ProviderKind::gateway)) return continue_turn();
            activate({}, Source::zelk_login);
        };
    });
}

void Accounts::use_credential(std::optional<Source> source) const {
    if (busy())
        return say(Tone::info, "auth",
                   "Credential switching is unavailable until active and queued work finishes.");
    later("credential", [*this, source, settings = face_.settings](const Cancel&) -> Jobs::Done {
        const bool there = !source || providers::probe_credential(*source) == providers::Presence::stored;
        config::UserChange change;
        if (source)
            change.set("credential_source", config::credential_source_word(*source));
        else
            change.reset.emplace_back("credential_source");
        const bool saved = there && config::write_settings(change) && settings->reload({"credential_source"});
        return [*this, source, there, saved] {
            if (!there)
                return say(Tone::warning, "auth",
                           "That credential is no longer available. The current source is unchanged.");
            if (!saved)
                return say(Tone::error, "auth",
                           "The choice could not be saved. The current source is unchanged.");
            const auto now = face_.settings->now();
            say(Tone::info, "auth",
                source ? fmt::format("Switched credential to {}.",
                                     providers::credential_label(*source, now->settings))
                       : "Using automatic credential precedence again.");
            tab().models().ask();
            if (turn_waits_for(ProviderKind::gateway)) continue_turn();
        };
    });
}

}  // namespace zelk::tui
