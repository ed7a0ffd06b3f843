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
    if (!tab().needs_person() || !trouble || tab().model().provider.kind != provider) return false;
    return trouble->need == agent::TurnFailureKind::sign_in ||
           (trouble->need == agent::TurnFailureKind::daily_limit && trouble->on_plan);
}

// With the credential that there is now, whoever's it is: the person chose it for this turn.
void Accounts::continue_turn() const { tab().set_model(tab().model()); }

void Accounts::log_in(std::string_view argument) const {
    if (face_.launch.host_managed) return say(Tone::info, "auth", "Authentication is managed by the host.");
    if (face_.settings->now()->settings.gateway_endpoint)
        say(Tone::info, "auth",
            "A gateway endpoint in " + config::user_settings_label() +
                " is in use; this sign-in applies once it is removed.");
    const std::string_view account = take_word(argument), way = take_word(argument);
    if (account.empty()) return open_setup();
    const auto named = providers::parse_account(account);
    if (!named || !argument.empty() || !go(*named, way, [&] { sign_in(*named); }))
        say(Tone::warning, {}, "usage: /login [brantel|google|codex|grok] [api-key]");
}

void Accounts::choose_provider(std::string_view argument) const {
    const std::string_view word = take_word(argument), way = take_word(argument);
    if (word.empty()) return open_providers();
    // Keys of the gateway, without its name.
    if (equal_ignoring_case(word, "env") && way.empty()) return use_credential(Source::sorvane_api_key);
    if (equal_ignoring_case(word, "api-key") && way.empty()) return enter_key(config::PastedKey::sorvane);
    if (const auto account = providers::parse_account(word)) {
        const ProviderRef provider{.kind = providers::kAccountProviders[*account]};
        if (argument.empty() && go(*account, way, [&] { activate(provider, std::nullopt); })) return;
        return say(Tone::warning, {}, "usage: /provider [brantel|google|codex|grok|NAME] [api-key]");
    }
    const auto settings = face_.settings->now();
    const auto bound = config::bind_provider(
        {.kind = ProviderKind::connection, .connection = std::string(word)}, settings->settings.connections);
    if (!bound || !way.empty()) return say(Tone::warning, "provider", config::unknown_provider_text(word));
    activate(*bound, std::nullopt);
}

// By a key, by signing in, or as the command does where nothing is said. False: not a way to this account.
bool Accounts::go(Account account, std::string_view way, const std::function<void()>& plainly) const {
    const bool takes_key = account == Account::brantel || account == Account::google;
    if (way.empty()) {
        plainly();
    } else if (equal_ignoring_case(way, "api-key") && takes_key) {
        enter_key(account == Account::google ? config::PastedKey::gemini : config::PastedKey::sorvane);
    } else if (equal_ignoring_case(way, account == Account::google ? "plan" : "oauth")) {
        sign_in(account);
    } else {
        return false;
    }
    return true;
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

void Accounts::sign_in(Account account, std::optional<TeamWish> wish) const {
    const ProviderKind provider = providers::kAccountProviders[account];
    const bool for_turn = turn_waits_for(provider);
    if (busy() && !for_turn)
        return say(Tone::warning, "auth",
                   fmt::format("{} sign-in is unavailable until active and queued work finishes.",
                               providers::kAccountNames[account]));
    auto ended = [*this, account, provider, wish, here = for_turn ? tab().begin_sign_in() : nullptr](
                     const Result<providers::SignedIn>& result) {
        if (result) return wish ? signed_in_to_team(*wish, *result) : signed_in(account, *result);
        trace("auth", "no sign-in to {}: {}", providers::kAccountNames[account], result.error().name);
        if (result.error() != "Cancelled")
            tab().transcript().add_notice(sign_in_failure(account, result.error(), turn_waits_for(provider)));
        else if (account == Account::google)
            say(Tone::info, "auth", "Sign-in was canceled.");
        if (turn_waits_for(provider)) tab().close_sign_in();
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
            say(Tone::success, "auth", fmt::format("Using Brantel team {}.", team_name(*team)));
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

}  // namespace zelk::tui
