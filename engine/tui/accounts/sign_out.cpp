/*
 * Carries out /logout and what follows from it. log_out checks the request on the loop, then hands
 * a job the removal of what is stored; the job's closure reports through signed_out. That moves
 * the session off a provider whose credential is gone and, if there is something to revoke
 * remotely, starts a second job in revoke. retry_sign_outs is a separate path that goes through
 * earlier sign-outs and tells the person once about those that were dropped.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/launch_options.h"
#include "engine/config/service.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/account_words.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/face.h"

namespace zelk::tui {
namespace {

using providers::Account;
using providers::Revoked;

// The local sign-out stands whatever the remote side answers, so the text says both. `tries_again`
// must be true only where another attempt will follow, as it adds that promise.
std::string not_revoked(Account account, bool tries_again) {
    const std::string_view later = tries_again ? " zelk will try again later." : "";
    if (account == Account::brantel)
        return fmt::format("Warning: signed out locally, but the remote session could not be revoked.{}",
                           later);
    std::string text =
        fmt::format("The local {} session was removed, but remote revocation could not be confirmed.{}",
                    providers::kAccountNames[account], later);
    if (account == Account::google && !config::kGoogleConnectionsPage.empty())
        text += fmt::format(" You can also remove zelk at {}.", config::kGoogleConnectionsPage);
    return text;
}

// What became of a pasted key that goes with the account.
enum KeyFate { none, gone, stays };

}  // namespace

// Refusals come first, and nothing is changed until change() is called. "/logout google
// --disconnect" sets both values in either order; a second account name, or an unknown word, ends
// in the usage line.
void Accounts::log_out(std::string_view argument) const {
    if (tab().choosing().running()) return tell_preparing();
    if (face_.launch.host_managed) return say(Tone::info, "auth", "Authentication is managed by the host.");
    std::optional<Account> named;
    bool disconnect = false;
    for (std::string_view word = take_word(argument); !word.empty(); word = take_word(argument)) {
        const auto account = providers::parse_account(word);
        if (word == "--disconnect")
            disconnect = true;
        else if (account && !named)
            named = account;
        else
            return say(Tone::warning, {}, "usage: /logout [brantel|google|codex|grok] [--disconnect]");
    }
    const ProviderKind in_use = tab().model().provider.kind;
    // A named account wins, then the one behind the provider in use, then Brantel. A plain
    // "/logout --disconnect" therefore passes the next test while the Google account's provider is
    // in use.
    const Account account = named.value_or(providers::account_for(in_use).value_or(Account::brantel));
    if (disconnect && account != Account::google)
        return say(Tone::warning, {}, "/logout: --disconnect works only with google");
    // Looks at the provider of the account that is signed out, which need not be the one this tab
    // uses.
    if (busy_with(providers::kAccountProviders[account]))
        return say(Tone::warning, "auth", "Sign out is unavailable until active and queued work finishes.");
    // Only a hint, and the sign-out goes on: requests to an endpoint of one's own don't depend on
    // the login alone.
    if (account == Account::brantel && face_.settings->now()->settings.gateway_endpoint)
        say(Tone::info, "auth",
            "The gateway endpoint in " + config::user_settings_label() +
                " is still in use; signing out leaves it and its key file.");

    // Makes this the latest choice, so a team list that open_teams is still loading finds itself
    // out of date and doesn't open.
    face_.kept<AccountDesk>().choose();
    // The outer function does the work on what is stored; the function it returns reports, and
    // only that one speaks to the person.
    change("sign out", [*this, account, disconnect, settings = face_.settings](const Cancel&) -> Jobs::Done {
        auto out = std::make_shared<Result<providers::SignedOut>>(providers::sign_out(account, disconnect));
        // An int, because signed_out is a member of Accounts and takes one, while KeyFate is known
        // only in this file.
        int key = none;
        // The Gemini key goes only after the session's removal has succeeded; if that failed, the
        // key is not touched and the error text below can say that the source is unchanged.
        if (*out && account == Account::google) {
            // A key that can't be read is treated as one that may be there, so removal is tried.
            // Only a successful read that finds none leaves `none`.
            const auto found = config::read_pasted_key(config::PastedKey::gemini);
            if (!found || *found) key = config::remove_pasted_key(config::PastedKey::gemini) ? gone : stays;
        }
        // A login that is gone must not be the only credential that counts.
        if (*out && account == Account::brantel &&
            settings->now()->settings.credential_source == CredentialSource::zelk_login) {
            config::UserChange change;
            change.reset.emplace_back("credential_source");
            // The reload runs only when the write succeeded. A failure in either is traced and
            // does not turn the finished sign-out into an error.
            if (!config::write_settings(change) || !settings->reload({"credential_source"}))
                trace("auth", "the choice of the login stays");
        }
        return [*this, account, disconnect, key, out] {
            if (*out) return signed_out(account, disconnect, **out, key);
            trace("auth", "not signed out: {}", out->error().name);
            say(Tone::error, "auth",
                account == Account::brantel
                    ? "Could not complete zelk logout. The current source is unchanged."
                : account == Account::google
                    ? "Could not durably remove saved Google session. The current source is unchanged."
                    : fmt::format("Could not durably sign out of {}. The current source is unchanged.",
                                  providers::kAccountNames[account]));
        };
    });
}

// Reports first, then changes provider, then revokes. For Google the session and the pasted key
// are told separately: with removed false and key `gone` the person reads only "Signed out of
// Google."; with removed true and key `stays` they read one success and one error.
void Accounts::signed_out(Account account, bool disconnect, const providers::SignedOut& out, int key) const {
    const std::string name(account == Account::brantel ? "zelk" : providers::kAccountNames[account]);
    if (account == Account::google) {
        if (out.removed)
            say(Tone::info, "auth",
                disconnect ? "Signed out on this device. Disconnecting your Google Account..."
                           : "Signed out of Google AI Ultra plan on this device.");
        if (key == gone) say(Tone::info, "auth", "Signed out of Google.");
        if (key == stays)
            say(Tone::error, "auth",
                fmt::format("Could not durably remove saved Gemini API key.{}",
                            out.removed ? "" : " The current source is unchanged."));
        // Only when neither a session nor a key was there; a key that could not be removed has its
        // own message above.
        if (!out.removed && key == none)
            say(Tone::info, "auth",
                disconnect ? "No Google Account session found." : "No Google API key found.");
    } else if (out.unsynced) {
        // Tested before `removed`, so that a removal which may not last is told as a warning
        // instead of as a plain success.
        say(Tone::warning, "auth",
            account == Account::brantel
                ? "Could not confirm durable zelk logout. The active source was recalculated."
                : fmt::format("Signed out of {}, but could not confirm the profile directory update.", name));
    } else if (out.removed) {
        say(Tone::info, "auth", fmt::format("Signed out of {}.", name));
    } else {
        say(Tone::info, "auth", fmt::format("No {} login session found.", name));
    }
    // Nothing is promised for later here, hence false.
    if (out.unreadable) say(Tone::warning, "auth", not_revoked(account, false));
    // For Google a removed key is enough, even if no session was found, because both serve the
    // same provider.
    if (out.removed || key == gone) leave_provider(providers::kAccountProviders[account]);
    if (out.revocation) revoke(account, *out.revocation);
}

// Runs after the local sign-out has been told, so a slow or failing remote side can't hold that
// up. The job takes a copy of `revocation`, since the caller's object may be gone before the job
// ends.
void Accounts::revoke(Account account, const providers::Revocation& revocation) const {
    // Needed only if the job can't be started: then it decides whether the warning may promise
    // another attempt.
    const bool kept = revocation.claim.has_value();
    auto started =
        face_.jobs.start("revoke", [*this, account, revocation](const Jobs::Running& cancel) -> Jobs::Done {
            const Revoked revoked = providers::revoke(revocation, cancel);
            return [*this, account, revoked] {
                // Success is silent except for Google, where the earlier message announced the
                // disconnecting. `later` adds the promise to try again; other outcomes get the
                // warning without it.
                if (revoked != Revoked::done)
                    return say(Tone::warning, "auth", not_revoked(account, revoked == Revoked::later));
                if (account == Account::google) say(Tone::info, "auth", "Disconnected your Google Account.");
            };
        });
    if (!started) say(Tone::warning, "auth", not_revoked(account, kept));
}

// The session goes on with another provider that has a credential, where its own has none any more.
void Accounts::leave_provider(ProviderKind kind) const {
    // Signing out of Codex while the tab runs on Grok must not move the tab.
    if (tab().model().provider.kind != kind) return;
    open_list([*this, kind](const AccountFacts& facts) {
        using Source = CredentialSource;
        if (facts.in_use) return renew_models(kind);  // another one of the same provider
        struct Way {
            ProviderKind provider;
            std::initializer_list<Source> sources;
        };
        // The order is the preference, and the first provider with one of its sources present
        // wins. Leaving Codex with both a Grok subscription and a Gemini key leads to Grok, as it
        // stands before Google. The provider being left is skipped.
        for (const Way& way :
             {Way{ProviderKind::gateway,
                  {Source::brantel_oidc_token, Source::sorvane_api_key, Source::zelk_login,
                   Source::stored_key}},
              Way{ProviderKind::codex, {Source::chatgpt_subscription}},
              Way{ProviderKind::grok, {Source::grok_subscription}},
              Way{ProviderKind::google, {Source::gemini_api_key, Source::google_subscription}}})
            if (way.provider != kind &&
                std::ranges::any_of(way.sources, [&](Source source) { return facts.has(source); }))
                return activate({.kind = way.provider}, std::nullopt);
        // Reached when no way had a credential: the tab keeps its provider, its models are
        // renewed, and the person is told how to go on.
        renew_models(kind);
        say(Tone::warning, "provider", "No connected provider is available. Use /provider to sign in.");
    });
}

// One job sweeps, its closure tells, and a second job settles what was told. With 2, 0, 0 and 1 to
// tell, two rows remain, the warning counts 3, and those two are settled.
void Accounts::retry_sign_outs() const {
    later("earlier sign-outs", [*this](const Cancel& cancel) -> Jobs::Done {
        struct Row {
            Account account;
            providers::SignOutKind kind;
        };
        struct Told {
            providers::SignOutKind kind;
            providers::SignOutSweep sweep;
        };
        std::vector<Told> told;
        for (const Row& row : {Row{Account::codex, providers::SignOutKind::codex},
                               Row{Account::grok, providers::SignOutKind::grok},
                               Row{Account::google, providers::SignOutKind::google},
                               Row{Account::brantel, providers::SignOutKind::brantel}}) {
            // Looked at between accounts; what was swept before a cancel is still kept in `told`.
            if (cancel.requested()) break;
            told.push_back({row.kind, providers::sweep_sign_outs(row.account, {}, cancel)});
        }
        // Rows with nothing to tell must not reach settle_telling below.
        std::erase_if(told, [](const Told& one) { return one.sweep.to_tell == 0; });
        return [*this, told] {
            uint32_t count = 0;
            for (const Told& one : told) count += one.sweep.to_tell;
            if (count == 0) return;
            say(Tone::warning, "auth", providers::dropped_sign_outs_text("", count));
            // Started only after the warning has been said, and with the very sweeps that were
            // counted, so that what is settled matches what the person read.
            later("told", [told](const Cancel&) -> Jobs::Done {
                for (const Told& one : told) providers::settle_telling(one.kind, one.sweep, true);
                return [] {};
            });
        };
    });
}

}  // namespace zelk::tui
