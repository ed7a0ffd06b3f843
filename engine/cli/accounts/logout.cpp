/*
 * Signs out of one account: the login is removed on this device first, and only then is its issuer
 * asked to revoke it. run_logout turns the words into an account and a flag, log_out does the
 * removal and the revocation, and one of three endings prints what happened and picks the exit
 * status. They share a SignedOut and an optional Revoked, which is empty where nothing had to be
 * revoked. Wrong usage gives status 2, and a removal that failed or wasn't synced gives 1.
 */
#include "engine/cli/accounts/logout.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/cli/accounts/kept_sign_outs.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/interrupt.h"
#include "engine/config/key_files.h"
#include "engine/config/service.h"
#include "engine/config/settings.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/sign_out.h"

namespace zelk::cli {
namespace {

using providers::Account;
using providers::Revoked;
using providers::SignedOut;

// Which words a sign-out without choices of its own has.
struct Words {
    // Google has no notice, so revoke() announces nothing for it, and no done text, because
    // log_out_of_google words its success by what was removed and by --disconnect.
    std::string_view name, notice, none, done;
};
constexpr auto kWords = enum_table<Account, Words>(
    {{Account::brantel,
      {"zelk login", "revoking the zelk login at Brantel (up to 45 s)...\n", "No zelk login session found.\n",
       "Signed out of zelk.\n"}},
     {Account::codex,
      {"Codex login", "revoking the Codex login at OpenAI (up to 15 s)...\n",
       "No Codex login session found.\n", "Signed out of Codex.\n"}},
     {Account::grok,
      {"Grok login", "revoking the Grok login at xAI (up to 15 s)...\n", "No Grok login session found.\n",
       "Signed out of Grok.\n"}},
     {Account::google, {"Google session", {}, "No Google Account session found.\n", {}}}});

Result<void> complain(std::string_view message) {
    return write_err(fmt::format("zelk logout: {}\n", message));
}

// The login is gone here; now its issuer hears of it. Nothing: there was nothing to revoke.
std::optional<Revoked> revoke(const SignedOut& out, std::string_view notice, const Cancel& cancel) {
    // This has to come before the next test: an unreadable login without a revocation would
    // otherwise count as having nothing to revoke, and the endings would give no warning.
    if (out.unreadable) return Revoked::not_confirmed;
    if (!out.revocation) return std::nullopt;
    // The wait can be long, so a person at a terminal is told beforehand. A notice that can't be
    // written doesn't stop the revocation.
    if (!notice.empty() && is_terminal(STDERR_FILENO)) (void)write_err(notice);
    return providers::revoke(*out.revocation, cancel);
}

// The gateway's login may have been chosen as the only credential that counts.
bool forget_login_choice() {
    const auto settings = config::load_settings({}, {.ignore_provider = true});
    // True means that no choice of the login stands in the way, as far as can be told: settings
    // that can't be loaded and another chosen credential both end here, without a write.
    if (!settings || settings->settings.credential_source != CredentialSource::zelk_login) return true;
    config::UserChange change;
    change.reset.emplace_back("credential_source");
    const auto written = config::write_settings(change);
    if (!written) trace("auth", "the choice of the login stays: {}", written.error().name);
    return written.has_value();
}

Result<int> log_out_of_brantel(const SignedOut& out, std::optional<Revoked> revoked, const Cancel& cancel) {
    // Collects trouble while the later steps still run. The status becomes 1 if the removal wasn't
    // synced, the saved choice couldn't be cleared or the revocation wasn't done.
    bool sound = !out.unsynced;
    if (!forget_login_choice()) {
        sound = false;
        TRY(complain("signed out, but failed to clear the saved zelk login selection"));
    }
    TRY(write_out(out.removed ? kWords[Account::brantel].done : kWords[Account::brantel].none));
    const auto settings = config::load_settings({}, {.ignore_provider = true});
    if (settings && settings->settings.gateway_endpoint)
        TRY(write_out("The gateway endpoint in " + config::user_settings_label() +
                      " is still in use; signing out leaves it and its key file.\n"));
    // An empty value takes the else branch together with done, so sign-outs are retried unless
    // this very revocation has just failed.
    if (revoked && revoked != Revoked::done) {
        sound = false;
        TRY(write_err(
            fmt::format("Warning: signed out locally, but the remote session could not be revoked.{}\n",
                        revoked == Revoked::later ? " zelk will try again later." : "")));
    } else {
        retry_sign_outs(Account::brantel, cancel);
    }
    return sound ? 0 : 1;
}

Result<int> log_out_of_plan(Account account, const SignedOut& out, std::optional<Revoked> revoked,
                            const Cancel& cancel) {
    // Here an unconfirmed revocation is only reported: unlike at the gateway, the status depends
    // on out.unsynced alone, and the retry runs either way.
    if (revoked && revoked != Revoked::done)
        TRY(complain(fmt::format("local {} session removed, but remote revocation could not be confirmed{}",
                                 providers::kAccountNames[account],
                                 revoked == Revoked::later ? "; zelk will try again later" : "")));
    retry_sign_outs(account, cancel);
    TRY(write_out(out.removed ? kWords[account].done : kWords[account].none));
    return out.unsynced ? 1 : 0;
}

Result<int> log_out_of_google(bool disconnect, const SignedOut& out, std::optional<Revoked> revoked,
                              const Cancel& cancel) {
    const auto key = config::read_pasted_key(config::PastedKey::gemini);
    const bool had_key = !key || *key;  // one that can't be read goes as well
    // Also true where there was no key, so it means that none is left. Only had_key && key_gone
    // says that one was removed just now: without a key the two are false and true, and "Signed
    // out of Google." isn't printed.
    const bool key_gone = !had_key || config::remove_pasted_key(config::PastedKey::gemini).has_value();
    if (!key_gone) TRY(complain("failed to durably remove saved Gemini API key"));
    // Without --disconnect the plan's login and the pasted key are reported apart, so both lines
    // can appear. "No Google API key found." needs both to have been absent.
    if (!disconnect) {
        retry_sign_outs(Account::google, cancel);
        if (out.removed) TRY(write_out("Signed out of Google AI Ultra plan on this device.\n"));
        if (had_key && key_gone) TRY(write_out("Signed out of Google.\n"));
        if (!out.removed && !had_key) TRY(write_out("No Google API key found.\n"));
        return key_gone && !out.unsynced ? 0 : 1;
    }
    if (had_key && key_gone) TRY(write_out("Signed out of Google.\n"));
    if (revoked && revoked != Revoked::done) {
        TRY(complain(
            fmt::format("local Google session removed, but remote revocation could not be confirmed{}.",
                        revoked == Revoked::later ? "; zelk will try again later" : "")));
        if (!config::kGoogleConnectionsPage.empty())
            TRY(write_err(fmt::format("You can also remove zelk at {}.\n", config::kGoogleConnectionsPage)));
        // Leaves before the retry below, with 1 even if the login and the key are both gone from
        // this device.
        return 1;
    }
    retry_sign_outs(Account::google, cancel);
    TRY(write_out(out.removed ? "Disconnected your Google Account.\n" : kWords[Account::google].none));
    return key_gone && !out.unsynced ? 0 : 1;
}

Result<int> log_out(Account account, bool disconnect, const Cancel& cancel) {
    const auto out = providers::sign_out(account, disconnect);
    // One message serves two cases. After an error nothing more is done and the status is 1; a
    // removal that merely wasn't synced goes on to the revocation, and the endings turn it into 1.
    if (!out || out->unsynced)
        TRY(complain(fmt::format("failed to durably remove saved {}", kWords[account].name)));
    if (!out) {
        trace("auth", "not signed out: {}", out.error().name);
        return 1;
    }
    const auto revoked = revoke(*out, kWords[account].notice, cancel);
    switch (account) {
        case Account::brantel: return log_out_of_brantel(*out, revoked, cancel);
        case Account::google: return log_out_of_google(disconnect, *out, revoked, cancel);
        // These two have no ending of their own and leave the switch for log_out_of_plan.
        case Account::codex:
        case Account::grok: break;
    }
    return log_out_of_plan(account, *out, revoked, cancel);
}

}  // namespace

Result<int> run_logout(const Invocation& invocation) {
    std::optional<Account> named;
    bool disconnect = false;
    // The order of the words is free and --disconnect may be repeated, but a second account is
    // refused even if it is the same: "google google" prints the usage and returns 2.
    for (const std::string& word : invocation.words) {
        const auto account = providers::parse_account(word);
        if (word == "--disconnect") {
            disconnect = true;
        } else if (account && !named) {
            named = account;
        } else {
            TRY(write_err(command_help(invocation.command) +
                          "usage: zelk logout [brantel|google|codex|grok] [--disconnect]\n"));
            return 2;
        }
    }
    // Without a name the gateway's login is meant, so a bare --disconnect is refused just below.
    const Account account = named.value_or(Account::brantel);
    if (disconnect && account != Account::google) {
        TRY(complain("--disconnect works only with google"));
        return 2;
    }
    // Asked after the words are checked, so wrong usage still gives 2 here, and before anything is
    // removed.
    if (invocation.host_managed) {
        TRY(write_out("Authentication is managed by the host.\n"));
        return 0;
    }
    // Has to be in place before log_out starts, since its cancel is what the revocation and the
    // retries are given.
    const auto interrupts = TRY(InterruptGuard::install());
    return interrupts->status_of(log_out(account, disconnect, interrupts->cancel()));
}

}  // namespace zelk::cli
