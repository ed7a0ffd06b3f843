/*
 * Carries out errands about accounts in the terminal interface: the login and provider commands,
 * the lists of ways to connect, and the sign-ins that start there. A list is built by a background
 * job that gathers AccountFacts and then opens a menu, whose choice leads to another list, a key
 * screen, a sign-in or a change of provider. Callbacks hold a copy of the Accounts value, with the
 * list to return to in from_, while agents, layers, settings and jobs are shared through face_.
 * Work in a job leaves tabs and layers alone; the function it returns deals with those.
 */
#include "engine/tui/accounts/accounts.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "background/providers/connect.h"
#include "background/sign_ins/sign_in.h"
#include "base/error_words.h"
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
#include "engine/providers/recent_events.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/accounts/key_screen.h"
#include "engine/tui/accounts/sign_in_screen.h"
#include "engine/tui/accounts/sign_in_words.h"
#include "engine/tui/accounts/welcome_screen.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {
namespace {

using providers::Account;
using providers::Team;
using Source = CredentialSource;

// Another face may have connected something since this program began.
const Texts kConnectionKeys{"providers", "models"};

// How the login of a plan is ended, while that connection is looked at.
std::vector<std::string> about_google(const ListView::Item& item) {
    // The explainer is asked about rows of the whole list; a row that isn't the Google step gets
    // no lines.
    if (item.value != ListView::Value(std::to_underlying(ConnectStep::google))) return {};
    std::vector<std::string> rows{"Sign out on this device: /logout google",
                                  "Disconnect Google Account: /logout google --disconnect"};
    // A page without an address gets no row, so the sign-out commands may stand alone.
    if (!config::kGoogleConnectionsPage.empty())
        rows.push_back("Manage access: " + std::string(config::kGoogleConnectionsPage));
    if (!config::kGoogleHelpPage.empty()) rows.push_back("Help: " + std::string(config::kGoogleHelpPage));
    return rows;
}

// A list from which escape leads back to the one before.
class NextMenu : public Menu {
public:
    NextMenu(std::string_view title, ListView list, Choose choose, std::function<void()> back)
        : Menu(title, std::move(list), std::move(choose)), back_(std::move(back)) {}
    // Menu handles the key first, because closed tells only afterwards whether the menu has ended.
    // An escape that leaves the menu open doesn't lead back, nor does a menu that closes on
    // another key.
    bool key(const Key& key) override {
        const bool taken = Menu::key(key);
        if (closed && key.kind == Key::Kind::escape && back_) back_();
        return taken;
    }

private:
    std::function<void()> back_;
};

// A used-up daily limit counts as waiting for a sign-in only where the turn runs on a plan, since
// another credential can then carry it on. With on_plan false the same limit gives false here.
bool waits_for_sign_in(const AgentTab& tab) {
    const auto& trouble = tab.status().trouble;
    return tab.needs_person() && trouble &&
           (trouble->need == agent::TurnFailureKind::sign_in ||
            (trouble->need == agent::TurnFailureKind::daily_limit && trouble->on_plan));
}

// A running turn that waits for a sign-in is not work, or it would block the very thing it needs.
// Queued prompts count even then: one waiting turn with an empty queue gives false, with one
// prompt queued it gives true.
bool has_work(const AgentTab& tab) {
    return !tab.queue().texts().empty() || (tab.running() && !waits_for_sign_in(tab));
}

}  // namespace

std::string Accounts::gateway_endpoint_text() {
    return "A gateway endpoint in " + config::user_settings_label() +
           " is in use; this sign-in applies once it is removed.";
}

// Looked up anew at each call and not kept, as the agent may end between the start of a job and
// its result.
AgentTab& Accounts::tab() const {
    AgentTab* mine = face_.agents.find(agent_);
    return mine ? *mine : face_.agents.shown();
}

void Accounts::say(Tone tone, std::string_view about, std::string_view text, std::string_view extra) const {
    tui::say(tab(), tone, about, text, extra);
}

// If the job can't be started the work never runs, so its result doesn't come either; the notice
// is all that the caller's errand leaves behind.
void Accounts::later(const char* name, std::function<Jobs::Done(const Cancel&)> work) const {
    auto started = face_.jobs.start(
        name, [work = std::move(work)](const Jobs::Running& running) { return work(running); });
    if (!started) say(Tone::error, "auth", "zelk could not start a background task. Try again.");
}

void Accounts::change(const char* name, std::function<Jobs::Done(const Cancel&)> work,
                      std::string_view errand) const {
    // The hold is taken before the job starts and travels with it. A second change meanwhile gets
    // nothing here and ends with the notice, so two jobs don't write logins or settings at once.
    auto changing = face_.kept<AccountDesk>().change();
    if (!changing)
        return say(Tone::info, "auth", "A sign-in refresh is still finishing. Try again in a moment.");
    const Cancel stopped = face_.kept<AccountDesk>().begin(errand);
    later(name, [changing, stopped, work = std::move(work)](const Cancel& cancel) -> Jobs::Done {
        // The work watches the desk's Cancel, not the job's own. This passes a cancelled job on to
        // it, so that a stop from either side reaches the work.
        const Cancel::Callback at_end(cancel, [&] { stopped.request(); });
        // What follows may be the next change.
        return [changing, done = work(stopped)]() mutable {
            changing.reset();
            done();
        };
    });
}

bool Accounts::busy() const { return has_work(tab()); }

// Looks at all agents, this one included, that use the provider. Callers ask busy() as well,
// because this agent may have work with a different provider from the one whose credential
// changes.
bool Accounts::busy_with(ProviderKind provider) const {
    return std::ranges::any_of(face_.agents.all(), [&](const Agents::Entry& entry) {
        return entry.tab->model().provider.kind == provider && has_work(*entry.tab);
    });
}

// True only if this agent's turn waits and its provider is the one asked about: a login for
// another provider wouldn't help it. Callers use it to choose between resuming the turn and
// switching the provider.
bool Accounts::turn_waits_for(ProviderKind provider) const {
    return tab().model().provider.kind == provider && waits_for_sign_in(tab());
}

// With the credential that there is now, whoever's it is: the person chose it. It wakes all that waited.
void Accounts::continue_turns(ProviderKind provider) const {
    // Each tab is given the model that it has already. The choice of model stays the same; the
    // call is made for its effect of starting the waiting turn again.
    for (const Agents::Entry& entry : face_.agents.all())
        if (entry.tab->model().provider.kind == provider && waits_for_sign_in(*entry.tab))
            entry.tab->set_model(entry.tab->model());
}

void Accounts::go_back() const {
    switch (from_) {
        case From::nowhere: return;
        case From::welcome: {
            // The composer decides what is told. Empty, the welcome explains which credential is
            // missing; with a prompt in it, the trouble stays empty. The prompt goes along so that
            // welcome() can notice if it is edited in the meantime.
            const auto now = face_.settings->now();
            const std::string prompt = tab().prompt().composer().text();
            return welcome(prompt.empty()
                               ? providers::missing_credential_text(tab().model().provider, now->settings,
                                                                    now->settings.credential_source, true)
                               : "",  // it has failed, and said why
                           prompt);
        }
        case From::setup: return open_setup();
        case From::connections: return open_connections();
    }
}

void Accounts::log_in(std::string_view argument) const {
    if (face_.launch.host_managed) return say(Tone::info, "auth", "Authentication is managed by the host.");
    if (face_.settings->now()->settings.gateway_endpoint) say(Tone::info, "auth", gateway_endpoint_text());
    // Each take_word cuts its word off argument, and the two run from left to right. For "brantel
    // api-key env" account is "brantel", way is "api-key" and argument is left with "env", which
    // go() gets as the rest.
    const std::string_view account = take_word(argument), way = take_word(argument);
    if (account.empty()) return open_setup();
    const auto named = providers::parse_account(account);
    // An unknown account and a way that the account doesn't have end in the same usage line.
    if (!named || !go(*named, way, argument, true))
        say(Tone::warning, {}, "usage: /login [brantel|google|codex|grok] [api-key]");
}

void Accounts::choose_provider(std::string_view argument) const {
    const std::string_view word = take_word(argument), way = take_word(argument);
    if (word.empty()) {
        if (face_.settings->now()->settings.gateway_endpoint)
            say(Tone::info, "auth", gateway_endpoint_text());
        return open_providers();
    }
    // Keys of the gateway, without its name.
    if (equal_ignoring_case(word, "env") && way.empty()) return use_credential(Source::sorvane_api_key);
    if (equal_ignoring_case(word, "api-key") && way.empty()) return enter_key(config::PastedKey::sorvane);
    // Account names are tried before the names of connections, so a connection whose name parses
    // as an account can't be reached by typing it here.
    if (const auto account = providers::parse_account(word)) {
        if (go(*account, way, argument, false)) return;
        return say(Tone::warning, {}, "usage: /provider [brantel|google|codex|grok|NAME] [api-key]");
    }
    const auto bind = [&] {
        return config::bind_provider({.kind = ProviderKind::connection, .connection = std::string(word)},
                                     face_.settings->now()->settings.connections);
    };
    auto bound = bind();
    // The settings are read again only when the name is unknown to the ones in memory, and the
    // second attempt is made only if that reading worked. A connection made in another face is
    // found this way.
    if (!bound && face_.settings->reload(kConnectionKeys)) bound = bind();
    // A connection takes no second word: a known name followed by one is answered like an unknown
    // name.
    if (!bound || !way.empty()) return say(Tone::warning, "provider", config::unknown_provider_text(word));
    activate(*bound, std::nullopt);
}

// The way that was written out: by a key, wherever it comes from, or by signing in, perhaps for a team.
// False: none to this account.
bool Accounts::go(Account account, std::string_view way, std::string_view rest, bool signs_in) const {
    const bool gateway = account == Account::brantel, google = account == Account::google;
    // Whoever chooses a provider takes what is there.
    auto use_or = [&](Source source, const std::function<void()>& otherwise) {
        // With a stored Gemini key, "/provider google api-key" switches to that key at once, while
        // "/login google api-key" asks for a new one. A credential that is present but not stored
        // and usable counts as missing, and leads to the other path.
        if (!signs_in && providers::probe_credential(source) == providers::Presence::stored)
            use_credential(source);
        else
            otherwise();
        return true;
    };
    // Without a way the two commands part: a login starts the sign-in, a choice of provider
    // activates the provider and leaves the credential open.
    if (way.empty() && signs_in) return sign_in(account), true;
    if (way.empty()) return activate({.kind = providers::kAccountProviders[account]}, std::nullopt), true;
    // Google takes nothing after "api-key". With a further word this is passed over, the gateway
    // branch doesn't apply, and the test for "plan" below then returns false, which brings up the
    // usage line.
    if (equal_ignoring_case(way, "api-key") && google && rest.empty())
        return use_or(Source::gemini_api_key, [&] { enter_key(config::PastedKey::gemini); });
    if (equal_ignoring_case(way, "api-key") && gateway) {
        // For the gateway the rest picks the key: "env" the one from the environment, "saved" the
        // stored one, and "new" or nothing the key screen. Other words are refused.
        if (equal_ignoring_case(rest, "env")) return use_credential(Source::sorvane_api_key), true;
        if (equal_ignoring_case(rest, "saved")) return use_credential(Source::stored_key), true;
        if (!rest.empty() && !equal_ignoring_case(rest, "new")) return false;
        return enter_key(config::PastedKey::sorvane), true;
    }
    if (!equal_ignoring_case(way, google ? "plan" : "oauth")) return false;
    // What follows "oauth" is the name of a team, so this must come before the last line, which
    // accepts no rest at all.
    if (gateway && !rest.empty()) return open_teams(rest), true;
    return rest.empty() && use_or(providers::source_of(account), [&] { sign_in(account); });
}

// Gathers the facts in a job and hands them to open afterwards. The facts belong to the job's
// result and are passed by reference, so a callback that lives longer, such as a menu's choice,
// must copy what it needs.
void Accounts::open_list(std::function<void(const AccountFacts&)> open) const {
    auto started = face_.jobs.start(
        "accounts",
        [open = std::move(open), provider = tab().model().provider,
         settings = face_.settings](const Jobs::Running& cancel) -> Jobs::Done {
            (void)settings->reload(kConnectionKeys);
            return [open, facts = look_at_accounts(provider, settings->now()->settings, cancel)] {
                open(facts);
            };
        });
    if (!started)
        say(Tone::error, "auth", "Authentication sources could not be checked. The picker remains closed.");
}

void Accounts::welcome(const std::string& trouble, const std::string& prompt) const {
    open_list([*this, trouble, prompt](const AccountFacts& facts) {
        // Time has passed since the job began. Where the person has opened a menu or changed the
        // prompt, or a turn is running, the welcome would get in the way, and the trouble is told
        // as a plain notice instead.
        const bool away =
            face_.layers.menu_open() || tab().prompt().composer().text() != prompt || tab().running();
        if (!away && !facts.connected()) {
            tell_unusable(facts);  // who has signed in before wonders why it is asked for again
            return open_welcome(trouble);
        }
        if (!trouble.empty()) say(Tone::warning, "auth", trouble);
    });
}

void Accounts::open_welcome(const std::string& trouble) const {
    // The chosen way goes on with From::welcome, so that giving up further along reopens this
    // screen by way of go_back().
    face_.layers.open(std::make_unique<WelcomeScreen>(
        !tab().prompt().composer().empty(), [*this](ConnectStep way) { from(From::welcome).connect(way); },
        [*this, trouble] {
            if (!trouble.empty()) say(Tone::warning, "auth", trouble);
        }));
}

void Accounts::connect(ConnectStep way) const {
    // Steps that stand for an account go straight to its sign-in, which leaves the switch with
    // keys, OpenRouter and the lists of the catalogue.
    if (const auto account = account_of(way)) return sign_in(*account);
    switch (way) {
        case ConnectStep::gemini_key: return enter_key(config::PastedKey::gemini);
        case ConnectStep::sorvane_key: return enter_key(config::PastedKey::sorvane);
        case ConnectStep::openrouter: return sign_in_to_openrouter();
        default: return open_known(way);
    }
}

void Accounts::open_known(ConnectStep way) const {
    open_list([*this, way](const AccountFacts& facts) {
        auto choose = [*this, way](const ListView::Item& item) {
            const auto* known = background::known_provider(std::get<std::string>(item.value));
            // A local server is connected without asking for a key, with an empty Secret. The
            // others pass through the key screen, and going back from there reopens this list and
            // not the one before it.
            if (way == ConnectStep::local_server) return connect_known(way, *known, {});
            face_.layers.open(std::make_unique<KeyScreen>(
                known->name(), [*this, way, known](const Secret& key) { connect_known(way, *known, key); },
                [*this, way] { open_known(way); }));
        };
        face_.layers.open(std::make_unique<NextMenu>(connect_offer(way), known_list(way, facts), choose,
                                                     [*this] { go_back(); }));
    });
}

// Both halves of the job hold known by reference, so it must outlive them. Callers pass an entry
// found by background::known_provider, not a local copy.
void Accounts::connect_known(ConnectStep way, const background::KnownProvider& known,
                             const Secret& key) const {
    change(
        "connect",
        [*this, way, &known, key, settings = face_.settings,
         draft = tab().prompt().composer().text()](const Cancel& cancel) -> Jobs::Done {
            const auto said = background::connect_known(known.id, key, cancel);
            // Holds the first error of the two steps, connecting or reading the settings again. It
            // can succeed only if said did, which is why *said may be read wherever connected
            // holds.
            const auto connected = said ? settings->reload() : std::unexpected(said.error());
            return [*this, way, &known, draft, said, connected] {
                if (connected) {
                    use_connection(known.id, known.name());
                    // The connection is used even though its key could not be checked; the warning
                    // comes after the success notice.
                    if (*said == config::KeyCheck::unknown)
                        say(Tone::warning, "auth", background::kUntriedKey.english);
                    return;
                }
                // Stopping is the person's own doing and is told as information, not as an error.
                say(connected.error() == "Cancelled" ? Tone::info : Tone::error, "auth",
                    error_notice(connected.error()));
                // Once its server runs, or with another key. Who writes a prompt by now goes on with that.
                if (!face_.layers.menu_open() && tab().prompt().composer().text() == draft) open_known(way);
            };
        },
        "Connecting");
}

void Accounts::sign_in_to_openrouter() const {
    static constexpr std::string_view kId = "openrouter", kName = "OpenRouter";
    auto work = [settings = face_.settings](const BrowserScreen::Show& show,
                                            const Cancel& cancel) -> Result<void> {
        TRY(background::sign_in(
            kId, [&](const background::SignInStep& step) { show(step.address); }, cancel));
        // The new connection must be in the settings before ended runs, because use_connection
        // binds the provider against them. If the sign-in fails, TRY returns its error and nothing
        // is read.
        return settings->reload();
    };
    auto ended = [*this](const Result<void>& done) {
        if (done) return use_connection(kId, kName);
        say(Tone::error, "auth", error_notice(done.error()));
        go_back();
    };
    face_.layers.open(
        std::make_unique<BrowserScreen>(face_.loop, kName, work, ended, [*this] { go_back(); }));
}

// Expects the settings to have been reloaded since the connection was written: the id is looked up
// in the ones in memory, and without a match the provider isn't switched.
void Accounts::use_connection(std::string_view id, std::string_view name) const {
    say(Tone::success, "auth", fmt::format("Connected {}.", name));
    const auto settings = face_.settings->now();
    const auto bound = config::bind_provider(
        {.kind = ProviderKind::connection, .connection = std::string(id)}, settings->settings.connections);
    if (bound) activate(*bound, std::nullopt);
}

// Credentials that are there and can't be used.
void Accounts::tell_unusable(const AccountFacts& facts) const {
    // found and names run in parallel: the name at position i belongs to the presence at position
    // i.
    for (size_t i = 0; i < facts.found.size(); ++i)
        if (facts.found[i] == providers::Presence::unusable)
            say(Tone::warning, "auth",
                facts.names[i] + " is unavailable. Check the saved credential or choose another option.");
}

void Accounts::open_setup() const {
    open_list([*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            // The next list carries From::setup, so that escape there or a sign-in given up comes
            // back here.
            const Accounts next = from(From::setup);
            switch (static_cast<SetupStep>(std::get<uint64_t>(item.value))) {
                case SetupStep::connections: return next.open_connections();
                case SetupStep::provider: return next.open_providers();
                case SetupStep::team: return next.open_teams();
                case SetupStep::credential: return next.open_credentials();
            }
        };
        // Unusable credentials are told once, when the errand begins here. Returning from a
        // further list sets from_ to setup, and the same warnings aren't repeated.
        if (from_ == From::nowhere) tell_unusable(facts);
        face_.layers.open(std::make_unique<Menu>("Setup", setup_list(facts), choose));
    });
}

void Accounts::open_connections() const {
    open_list([*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            // From::connections makes a failed or abandoned step return to this list, while escape
            // in the list itself goes one further back, to setup.
            from(From::connections).connect(static_cast<ConnectStep>(std::get<uint64_t>(item.value)));
        };
        auto menu = std::make_unique<NextMenu>("Connections", connection_list(facts), choose,
                                               [*this] { from(From::setup).open_setup(); });
        // The sign-out hints are attached only while a Google plan login is there to be ended.
        if (facts.has(Source::google_subscription)) menu->explain(about_google);
        face_.layers.open(std::move(menu));
    });
}

void Accounts::open_providers() const {
    open_list([*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            const auto settings = face_.settings->now();
            // Bound against the settings of this moment, not those the list was drawn from: a
            // connection may have been removed while the list stood open, and then the provider
            // stays as it was.
            const auto bound = config::bind_provider(chosen_provider(item), settings->settings.connections);
            if (bound) return activate(*bound, std::nullopt);
            say(Tone::error, "provider",
                fmt::format("Configured provider {} is no longer defined. The current provider is unchanged.",
                            printable(item.name)));
        };
        if (from_ == From::nowhere) tell_unusable(facts);
        face_.layers.open(std::make_unique<NextMenu>("Model provider", provider_list(facts), choose,
                                                     [*this] { go_back(); }));
    });
}

void Accounts::open_credentials() const {
    open_list([*this](const AccountFacts& facts) {
        auto choose = [*this](const ListView::Item& item) {
            // A row's value is the number of its source plus one, so value 3 means the source
            // numbered 2. kAutomatic is tested first and becomes no source, which use_credential
            // takes as a return to the automatic order.
            const uint64_t value = std::get<uint64_t>(item.value);
            use_credential(value == kAutomatic ? std::nullopt
                                               : std::optional(static_cast<Source>(value - 1)));
        };
        face_.layers.open(std::make_unique<NextMenu>("Credential source", credential_list(facts), choose,
                                                     [*this] { from(From::setup).open_setup(); }));
    });
}

void Accounts::tell_preparing() const {
    say(Tone::info, "provider", "Provider preparation is still in progress. ctrl+c cancels.");
}

// Whether nothing stands in the way that needs the login which the new one replaces. What is in the way is
// told.
bool Accounts::may_sign_in(Account account) const {
    const ProviderKind provider = providers::kAccountProviders[account];
    // Comes before the other checks: a turn that waits for this login must be able to get it, even
    // with prompts queued behind it.
    if (turn_waits_for(provider)) return true;
    std::string_view reason;
    // The first reason that applies wins. With this agent's queue ruled out, busy() below can only
    // mean a running turn, whereas busy_with also counts prompts queued in other agents that use
    // the provider.
    if (!tab().queue().texts().empty())
        reason = "prompt_waits";
    else if (busy() || busy_with(provider))
        reason = "work_active";
    else if (tab().choosing().running())
        reason = "preparation";
    if (reason.empty()) return true;
    providers::note_event(providers::Affair::sign_in, "refused", false,
                          fmt::format("outcome=refused provider={} reason={}",
                                      config::provider_word({.kind = provider}), reason));
    if (reason == "preparation")
        tell_preparing();
    else
        say(Tone::warning, "auth",
            fmt::format("{} sign-in is unavailable until active and queued work finishes.",
                        providers::kAccountNames[account]));
    return false;
}

void Accounts::sign_in(Account account, std::optional<TeamWish> wish) const {
    const ProviderKind provider = providers::kAccountProviders[account];
    if (!may_sign_in(account)) return;
    // Counts as a new choice, so that an earlier one still being worked on is no longer the last
    // and won't switch the provider afterwards.
    face_.kept<AccountDesk>().choose();
    auto ended = [*this, account, provider, wish,
                  here = turn_waits_for(provider) ? tab().begin_sign_in()
                                                  : nullptr](const Result<providers::SignedIn>& result) {
        if (result) return wish ? signed_in_to_team(*wish, *result) : signed_in(account, *result);
        trace("auth", "no sign-in to {}: {}", providers::kAccountNames[account], result.error().name);
        // Giving up passes without a word except for Google, which gets a short notice. Real
        // failures are worded according to whether the turn still waits now, not when the sign-in
        // began.
        if (result.error() != "Cancelled")
            tab().transcript().add_notice(sign_in_failure(account, result.error(), turn_waits_for(provider)));
        else if (account == Account::google)
            say(Tone::info, "auth", "Sign-in was canceled.");
        if (turn_waits_for(provider)) tab().close_sign_in();
        // The error's text, not its name, tells that the person asked for the list before; other
        // ends stay where they are.
        if (result.error().text == kWentBack) go_back();
    };
    const providers::SignInWishes wishes{.team_id = wish ? wish->team.id : ""};
    later("sign in", [*this, account, wishes, ended](const Cancel& cancel) -> Jobs::Done {
        // What earlier sign-outs left to revoke at Google would end the new login as well.
        if (account == Account::google) (void)providers::sweep_sign_outs(account, {}, cancel);
        // Shared so that the function below can move the sign-in out, although its own captures
        // are const.
        auto started = std::make_shared<Result<providers::SignIn>>(providers::SignIn::start(account, wishes));
        return [*this, account, ended, started] {
            // A sign-in that couldn't even start ends through the same callback as one that failed
            // on the screen.
            if (!*started) return ended(std::unexpected(started->error()));
            face_.layers.open(
                std::make_unique<SignInScreen>(face_.loop, account, std::move(**started), ended));
        };
    });
}

void Accounts::sign_in_for_turn() const {
    // A provider without an account of its own has no login to offer, and nothing happens.
    if (const auto account = providers::account_for(tab().model().provider.kind)) sign_in(*account);
}

void Accounts::signed_in(Account account, const providers::SignedIn& result) const {
    const ProviderRef provider{.kind = providers::kAccountProviders[account]};
    // Read before continue_turns, which may wake the turn: asked afterwards, the answer could be
    // false and the provider would be activated needlessly.
    const bool for_turn = turn_waits_for(provider.kind);
    if (account == Account::brantel) {
        if (result.teams.empty())
            return say(
                Tone::error, "auth",
                "Signed in to Brantel, but no Brantel teams could be loaded. The current credential is "
                "unchanged.");
        const auto team = std::ranges::find(result.teams, result.credential.team_id, &Team::id);
        std::optional<size_t> current;
        // Stays empty if the credential's team isn't among those loaded. If it is the third in the
        // list, current becomes 2.
        if (team != result.teams.end()) current = static_cast<size_t>(team - result.teams.begin());
        // A waiting turn goes on at once with the team that the login already has. Without such a
        // team even that turn has to wait until one is chosen.
        if (for_turn && current) {
            say(Tone::success, "auth", fmt::format("Using Brantel team {}.", team_name(*team)));
            return continue_turns(provider.kind);
        }
        say(Tone::success, "auth", "Signed in to Brantel. Choose a team to finish setup.");
        return offer_teams(result.teams, current, result.credential.token);
    }
    const Source source = providers::source_of(account);
    // Before the turn is woken the credential must be found in storage, or it would start again
    // without the login it waited for.
    if (for_turn && providers::probe_credential(source) != providers::Presence::stored)
        return say(
            Tone::error, "auth",
            fmt::format("Signed in, but the {} credential could not be loaded.",
                        account == Account::google ? "Google AI Ultra plan" : provider_name(provider)));
    std::string text = fmt::format("Signed in with {}.", providers::kAccountNames[account]), extra;
    if (account == Account::google) {
        const std::string label = cut_end(printable(result.label), 256);
        text = label.empty() ? "Google AI Ultra plan connected."
                             : "Google AI Ultra plan connected (" + label + ").";
        // The terms are told when the plan is being set up, not when a login is renewed in the
        // middle of a turn.
        if (!for_turn && !config::kGoogleTermsPage.empty())
            extra = "Requests follow the Gemini API Unpaid Services Terms: " +
                    std::string(config::kGoogleTermsPage);
    }
    say(Tone::success, "auth", text, extra);
    continue_turns(provider.kind);
    // A waiting agent uses this provider already and has just been resumed; otherwise the agent is
    // switched to it, with the credential that was signed in.
    if (!for_turn) activate(provider, source);
}

}  // namespace zelk::tui
