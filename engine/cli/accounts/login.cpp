/*
 * Carries out `zelk login`. run_login() turns the words into a Wish and picks a way from it: the
 * sign-in of an account, a pasted key, a known provider from a list, or OpenRouter. Where no words
 * were given and nothing is set up yet, ask_for_way() offers the ways and go() follows the chosen
 * one. The interrupt guard's Cancel is handed down to each of them, and its status_of() makes the
 * exit status from what they return.
 */
#include "engine/cli/accounts/login.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "background/providers/connect.h"
#include "background/sign_ins/sign_in.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/resolve_path.h"
#include "base/process/opener.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/cli/accounts/kept_sign_outs.h"
#include "engine/cli/accounts/paste_key.h"
#include "engine/cli/accounts/provider_switch.h"
#include "engine/cli/accounts/row_menu.h"
#include "engine/cli/accounts/sign_in_prompt.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/interrupt.h"
#include "engine/config/active_settings.h"
#include "engine/config/service.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/provider.h"
#include "engine/tui/accounts/account_lists.h"

namespace zelk::cli {
namespace {

using config::PastedKey;
using providers::Account;
using providers::SignedIn;
using tui::ConnectStep;

struct Wish {
    std::optional<Account> account;  // nothing: a connection is in use, which has no sign-in
    bool takes_key = false;
    int refused = 0;  // the exit status where the words can't be followed
};

// What the words ask for; without a name, the account of the provider in use.
Result<Wish> read_words(const Invocation& invocation, const config::Settings& settings) {
    Wish wish;
    for (const std::string& word : invocation.words) {
        // A second account name isn't taken: `google codex` gets the usage and status 2, while
        // `google --api-key` is fine in either order.
        const auto account = providers::parse_account(word);
        if (word == "--api-key") {
            wish.takes_key = true;
        } else if (account && !wish.account) {
            wish.account = account;
        } else {
            TRY(write_err(command_help(invocation.command) +
                          "usage: zelk login [brantel|google|codex|grok] [--api-key]\n"));
            return Wish{.refused = 2};
        }
    }
    if (wish.takes_key && (wish.account == Account::codex || wish.account == Account::grok)) {
        TRY(write_err("zelk login: --api-key works only with brantel or google\n"));
        return Wish{.refused = 2};
    }
    if (wish.account) return wish;
    const ProviderKind kind = settings.provider.value_or(ProviderRef()).kind;
    // A key without a name is meant for Brantel, whatever provider is in use. Without `--api-key`
    // the provider decides, and this may leave the account empty.
    wish.account = wish.takes_key ? Account::brantel : providers::account_for(kind);
    return wish;
}

// Tells run_login() whether someone has signed in before, so that it needn't ask for a provider.
bool has_login() {
    return std::ranges::any_of(providers::kAccounts, [](Account account) {
        const auto login = providers::read_login(account);
        return !login || *login;  // one that can't be read is there
    });
}

Result<int> choose_nothing() {
    TRY(write_err("zelk login: no provider selected\n"));
    return 1;
}

// Who has no provider yet says which one it is to be. Nothing: nobody can be asked.
Result<std::optional<ConnectStep>> ask_for_way(const Cancel& cancel) {
    // An empty optional says that nobody can be asked, which is no error: run_login() then goes on
    // without a choice. An error means that the choice was broken off or failed.
    if (!is_terminal(STDIN_FILENO) || !is_terminal(STDOUT_FILENO)) return std::nullopt;
    std::vector<ConnectStep> ways = tui::connect_steps();
    // `--api-key` takes the keys of those that one can sign in to.
    if (contains(ways, ConnectStep::google)) std::erase(ways, ConnectStep::gemini_key);
    if (contains(ways, ConnectStep::brantel)) std::erase(ways, ConnectStep::sorvane_key);
    std::vector<std::string> labels;
    for (ConnectStep way : ways) {
        const auto account = tui::account_of(way);
        labels.push_back(account ? lower_ascii(providers::kAccountNames[*account])
                                 : std::string(tui::connect_offer(way)));
    }
    const auto chosen = choose_row("Select a provider to sign in to:\n", labels, 0, cancel);
    if (!chosen && chosen.error() == "NotATerminal") return std::nullopt;
    if (!chosen) return std::unexpected(chosen.error());
    // The labels were made from `ways` in the same order, after the rows were erased, so the
    // chosen index fits both.
    return ways[*chosen];
}

Result<void> tell_of_endpoint(const config::Settings& settings) {
    if (!settings.gateway_endpoint) return {};
    return write_out("A gateway endpoint in " + config::user_settings_label() +
                     " is in use; this sign-in applies once it is removed.\n");
}

Result<bool> wants_to_try_again(const Cancel& cancel) {
    TRY(write_err("Retry sign-in and ask for permission again? [y/N] "));
    const auto line = read_line(cancel);
    // The end of the input counts as a no, like an empty line. Other errors, such as those of a
    // cancel, end the sign-in.
    if (!line && line.error() != "EndOfStream") return std::unexpected(line.error());
    return line && is_one_of(lower_ascii(trim(*line)), {"y", "yes"});
}

// Signs in, and for a missing Google permission tries once more at most, with the question for
// consent repeated. Other errors go straight to the caller. Where nobody can answer, or the answer
// is no, kAlreadyTold is returned, as the reason is on standard error by then.
Result<SignedIn> sign_in(Account account, const Cancel& cancel) {
    auto signed_in = sign_in_here(account, {.ask_team = account == Account::brantel}, cancel);
    if (signed_in || signed_in.error() != "GoogleScopeMissing") return signed_in;
    TRY(write_err("Google did not grant permission to run Gemini models on your Google AI Ultra plan.\n"));
    if (!is_terminal(STDIN_FILENO) || !is_terminal(STDERR_FILENO)) {
        TRY(write_err("Run zelk login google to try again.\n"));
        return fail(kAlreadyTold);
    }
    if (!TRY(wants_to_try_again(cancel))) return fail(kAlreadyTold);
    return sign_in_here(account, {.ask_consent_again = true}, cancel);
}

// Says what the sign-in brought. Google has its own words further down, with the label if there is
// one. The hint about the endpoint belongs to Brantel, for which log_in() then leaves the provider
// as it is.
Result<void> welcome(Account account, const SignedIn& signed_in, const config::Settings& settings) {
    if (account != Account::google)
        TRY(write_out(account == Account::brantel
                          ? std::string("Signed in to Brantel.\n")
                          : fmt::format("Signed in with {}.\n", providers::kAccountNames[account])));
    if (account == Account::brantel) {
        if (signed_in.credential.team_id.empty())
            TRY(write_out(
                "Sorvane access may still require billing or API setup for the selected account.\n"));
        return tell_of_endpoint(settings);
    }
    if (account != Account::google) return {};
    TRY(write_out(signed_in.label.empty()
                      ? std::string("Google AI Ultra plan connected.\n")
                      : fmt::format("Google AI Ultra plan connected ({}).\n", printable(signed_in.label))));
    if (config::kGoogleTermsPage.empty()) return {};
    return write_out(
        fmt::format("Requests follow the Gemini API Unpaid Services Terms: {}\n", config::kGoogleTermsPage));
}

// The provider becomes the one that new chats use.
Result<int> use_provider(const ProviderRef& provider, CredentialSource source, const Cancel& cancel) {
    const Switched switched = TRY(switch_provider(provider, "zelk login", source, cancel));
    for (const std::string& line : {switched.plan, switched.notice})
        if (!line.empty()) TRY(write_out(line + "\n"));
    // Plan and notice are written even if the choice couldn't be saved; the status then tells of
    // that.
    return switched.saved ? 0 : 1;
}

// Signs in and makes the account's provider the one for new chats. Leftover sign-outs are tried
// first, so that this happens even if the sign-in fails, and for accounts other than Google once
// more after it.
Result<int> log_in(Account account, const config::LoadedSettings& loaded, const Cancel& cancel) {
    const config::Settings& settings = loaded.settings;
    retry_sign_outs(account, cancel);
    const auto signed_in = sign_in(account, cancel);
    if (!signed_in) return report_sign_in_failure("zelk login", account, signed_in.error());
    TRY(welcome(account, *signed_in, settings));
    if (account != Account::google) retry_sign_outs(account, cancel);
    // With an endpoint in the settings the sign-in has no effect until that is removed, as
    // welcome() has said. So the provider isn't switched.
    if (account == Account::brantel && settings.gateway_endpoint) return 0;

    const ProviderRef provider{.kind = providers::kAccountProviders[account]};
    if (!providers::select_provider(provider, std::make_shared<config::ActiveSettings>(loaded, "")))
        return 0;  // not in this build
    return use_provider(provider, providers::source_of(account), cancel);
}

// Its key then serves window and terminal alike.
Result<int> log_in_openrouter(const Cancel& cancel) {
    // A child, so that show() can stop the sign-in without touching `cancel`, which further down
    // still tells whether the user broke it off.
    const Cancel stop = cancel.child();
    Result<void> shown;
    auto show = [&](const background::SignInStep& step) {
        shown = write_out(fmt::format(
            "Open this URL to sign in with OpenRouter:\n{}\n\nWaiting for browser authorization...\n",
            step.address));
        if (!shown)
            stop.request();
        else
            open_page(step.address);
    };
    const auto signed_in = background::sign_in("openrouter", show, stop);
    // Comes before the look at signed_in: if the address couldn't be written, the sign-in failed
    // just because show() stopped it, and the write error is the one to report.
    TRY(shown);
    if (signed_in) {
        TRY(write_out("Signed in to OpenRouter. Zelk and the zelk CLI both use this key.\n"));
        return 0;
    }
    // Who interrupted it knows why it ended and gets no message.
    if (!cancel.requested()) TRY(write_err(signed_in.error().text + "\n"));
    return 1;
}

// Connects one of the providers known for that way, chosen from a list. The labels have the order
// of `all`, so the row is its index. Choosing nothing gets its own message and status 1; other
// errors are passed on.
Result<int> log_in_known(ConnectStep way, const Cancel& cancel) {
    const auto all = tui::providers_for(way);
    std::vector<std::string> labels;
    for (const auto* known : all) labels.emplace_back(known->label);
    const auto chosen = choose_row(fmt::format("{}:\n", tui::connect_offer(way)), labels, 0, cancel, true);
    if (!chosen && chosen.error() == "NothingChosen") return choose_nothing();
    const auto& known = *all[TRY(chosen)];
    Secret key;
    // Other ways that lead here go on without asking for a key.
    if (way == ConnectStep::known_key) {
        auto given = TRY(ask_for_key("zelk login", known.name()));
        if (!given) return 1;
        key = std::move(*given);
    }
    const auto connected = background::connect_known(known.id, key, cancel);
    if (!connected) {
        if (!cancel.requested()) TRY(write_err("zelk login: " + error_notice(connected.error()) + "\n"));
        return 1;
    }
    TRY(write_out(fmt::format("Connected {}. New chats use it.\n", known.name())));
    TRY(tell_untried(*connected));
    return 0;
}

Result<int> save_key_of(PastedKey kind, const config::Settings& settings, const Cancel& cancel) {
    const int status = TRY(paste_key(kind, settings, cancel));
    // The hint waits until the key has been saved; after a failure it would mislead.
    if (status == 0 && kind == PastedKey::sorvane) TRY(tell_of_endpoint(settings));
    return status;
}

// Ways that stand for an account are dealt with first, so the switch sees the rest. Those without
// a case of their own are lists of known providers.
Result<int> go(ConnectStep way, const config::LoadedSettings& loaded, const Cancel& cancel) {
    if (const auto account = tui::account_of(way)) return log_in(*account, loaded, cancel);
    switch (way) {
        case ConnectStep::openrouter: return log_in_openrouter(cancel);
        case ConnectStep::sorvane_key: return save_key_of(PastedKey::sorvane, loaded.settings, cancel);
        case ConnectStep::gemini_key: {
            const int status = TRY(save_key_of(PastedKey::gemini, loaded.settings, cancel));
            // The provider is switched once the key is saved; otherwise new chats would use one
            // that has no key.
            if (status != 0) return status;
            return use_provider({.kind = ProviderKind::google}, CredentialSource::gemini_api_key, cancel);
        }
        default: return log_in_known(way, cancel);
    }
}

}  // namespace

Result<int> run_login(const Invocation& invocation) {
    // This word names no account, so read_words() would refuse it. It is caught here, and needs no
    // settings. Under a host it goes on with an empty Wish, just to get the message that the host
    // manages sign-ins.
    const bool openrouter = !invocation.words.empty() && invocation.words.front() == "openrouter";
    if (openrouter && !invocation.host_managed) {
        const auto interrupts = TRY(InterruptGuard::install());
        return interrupts->status_of(log_in_openrouter(interrupts->cancel()));
    }
    // Settings that can't be loaded don't prevent a login: the defaults take their place.
    const auto loaded = config::load_settings(TRY(current_folder())).value_or(config::LoadedSettings());
    const config::Settings& settings = loaded.settings;
    const Wish wish = TRY(openrouter ? Wish() : read_words(invocation, settings));
    // Wrong words are refused before the host is mentioned, so they give status 2 under a host
    // too.
    if (wish.refused) return wish.refused;
    if (invocation.host_managed) {
        TRY(write_out("Authentication is managed by the host.\n"));
        return 0;
    }
    // Where the account that stands for no name is of no use in this build, other ways take its place.
    const bool has_gateway = contains(tui::connect_steps(), ConnectStep::sorvane_key),
               is_known = wish.account ? providers::issuer_of(*wish.account).has_value() : has_gateway,
               asks = invocation.words.empty() && (!is_known || (!settings.provider && !has_login()));
    // `zelk login --api-key` alone means a Sorvane key where that is on offer. Where it isn't, the
    // user picks from the known providers that take a key. With a name, as in `google --api-key`,
    // the account decides.
    const bool any_key = wish.takes_key && invocation.words.size() == 1 && !has_gateway;
    const auto interrupts = TRY(InterruptGuard::install());
    if (wish.takes_key && !any_key)
        return interrupts->status_of(
            save_key_of(wish.account == Account::google ? PastedKey::gemini : PastedKey::sorvane, settings,
                        interrupts->cancel()));
    if (any_key) return interrupts->status_of(log_in_known(ConnectStep::known_key, interrupts->cancel()));
    if (asks) {
        const auto way = ask_for_way(interrupts->cancel());
        if (!way && way.error() == "NothingChosen") return interrupts->status_of(choose_nothing());
        if (!way) return interrupts->status_of(std::unexpected(way.error()));
        // Without a terminal there is no way to follow, and the checks below decide.
        if (*way) return interrupts->status_of(go(**way, loaded, interrupts->cancel()));
    }
    // No account and no question to ask: the provider in use is a connection of the user's own, so
    // this just says where its sign-in is set up.
    if (!wish.account) {
        TRY(write_out("Custom connections configure auth in " + config::user_settings_label() +
                      " or in their mod.\n"));
        return 0;
    }
    // Asking was needed, but nobody could answer. Where the account is known, the login goes on
    // with it even so.
    if (asks && !is_known) {
        TRY(write_err("zelk login: an interactive terminal is required to choose a provider\n"));
        return 1;
    }
    return interrupts->status_of(log_in(*wish.account, loaded, interrupts->cancel()));
}

}  // namespace zelk::cli
