/*
 * Signs out in two steps, so that the local end needn't wait for the issuer. sign_out() locks the
 * login store, puts the tokens in the list of kept sign-outs and then removes the login; revoke()
 * sends them to the issuer and reports the outcome to the list. What failed but may work later
 * stays there for sweep_sign_outs(). give_up_login() takes the same way for a login that its
 * caller drops, with the sending in the background.
 */
#include "engine/providers/auth/sign_out.h"

#include "base/net/loopback_url.h"
#include "base/net/oauth.h"
#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/providers/auth/background_work.h"
#include "engine/providers/auth/issuer_request.h"
#include "engine/providers/auth/kept_team.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/auth/old_logins.h"
#include "engine/providers/auth/session_login.h"

namespace zelk::providers {
namespace {

constexpr int64_t kRevocationGraceMs = 2000;

SignOutKind kind_of(Account account) {
    switch (account) {
        case Account::codex: return SignOutKind::codex;
        case Account::grok: return SignOutKind::grok;
        case Account::google: return SignOutKind::google;
        case Account::brantel: break;
    }
    return SignOutKind::brantel;
}

// brantel's revocation address is discovered from the login's own issuer, so that and the client
// are kept with the tokens. The others get theirs from issuer_of() when they are revoked, and need
// only the refresh token.
KeptSignOut tokens_of(Account account, const Login& login) {
    KeptSignOut tokens;
    tokens.refresh_token = login.refresh_token;
    if (account == Account::brantel) {
        tokens.access_token = login.access_token;
        tokens.issuer = login.issuer;
        tokens.client_id = login.client_id;
    }
    return tokens;
}

// The entry is claimed by this process from the start, so that a sweep elsewhere leaves it alone
// while it is being sent. If the list can't be written, the tokens are still returned, without a
// claim.
Revocation keep(Account account, const Login& login) {
    Revocation revocation{.account = account, .tokens = tokens_of(account, login), .claim = {}};
    if (auto claim = keep_sign_out_for_sending(kind_of(account), revocation.tokens))
        revocation.claim = *claim;
    return revocation;
}

Result<void> revoke_at(const std::string& address, std::span<const oauth::Field> fields,
                       const Cancel& cancel) {
    const IssuerAnswer answer = TRY(post_form(address, fields, cancel));
    return oauth::check_answer(answer.http);
}

Result<void> revoke_brantel(const KeptSignOut& tokens, const Cancel& cancel) {
    // is_hopeless() knows this error, so such an entry leaves the list instead of being tried
    // again.
    if (tokens.access_token.empty() || tokens.issuer.empty() || tokens.client_id.empty())
        return fail("KeptSignOutUnusable");
    const oauth::Metadata metadata = TRY(discover(tokens.issuer, cancel));
    if (metadata.revocation.empty()) return fail("RevocationEndpointMissing");
    Result<void> result;
    for (auto [hint, token] : {std::pair("refresh_token", &tokens.refresh_token),
                               std::pair("access_token", &tokens.access_token)}) {
        const oauth::Field fields[] = {
            {"client_id", tokens.client_id}, {"token", token->reveal()}, {"token_type_hint", hint}};
        auto done = revoke_at(metadata.revocation, fields, cancel);
        // The access token is sent even if the refresh token failed, and the first failure is the
        // one returned. A failure followed by a success is thus still a failure, and a later try
        // sends both again.
        if (result) result = std::move(done);
    }
    return result;
}

Result<void> revoke_google(const Issuer& issuer, const KeptSignOut& tokens, const Cancel& cancel) {
    const oauth::Field fields[] = {{"token", tokens.refresh_token.reveal()}};
    const IssuerAnswer answer = TRY(post_form(issuer.revoke, fields, cancel));
    if (answer.http.ok()) return {};
    auto refused = oauth::check_answer(answer.http);
    if (answer.http.status == 400 && !refused && refused.error().text == "invalid_token")
        return {};  // it has ended already
    trace("auth", "Google didn't revoke: {}", answer.http.status);
    // This error isn't a hopeless one, so a kept entry stays for another try.
    return fail("GoogleRevokeFailed");
}

Result<void> revoke_tokens(Account account, const KeptSignOut& tokens, const Cancel& cancel) {
    if (account == Account::brantel) return revoke_brantel(tokens, cancel);
    const Issuer issuer = TRY(issuer_of(account));
    if (account == Account::google) return revoke_google(issuer, tokens, cancel);
    std::vector<oauth::Field> fields{{"client_id", issuer.client_id},
                                     {"token", tokens.refresh_token.reveal()}};
    if (account == Account::codex) fields.push_back({"token_type_hint", "refresh_token"});
    return revoke_at(issuer.revoke, fields, cancel);
}

// For those who don't wait. finish_sign_in_work() does, for a moment.
void revoke_in_background(Revocation revocation) {
    // The work owns the tokens, since the caller may have moved on by the time it runs.
    run_beside("revocation", kRevocationGraceMs,
               [revocation = std::move(revocation)](const Cancel& cancel) { revoke(revocation, cancel); });
}

}  // namespace

Result<SignedOut> sign_out(Account account, bool disconnect) {
    // For brantel every failure here becomes SessionDeleteFailed, and the cause is only in the
    // trace. Other accounts return the cause itself.
    auto failed = [&](Error error) {
        trace("auth", "not signed out of {}: {}", config::credential_source_word(source_of(account)),
              error.name);
        return account == Account::brantel ? fail("SessionDeleteFailed") : std::unexpected(std::move(error));
    };
    auto store = LoginStore::lock(account, LoginStore::Open::existing);
    if (!store) return failed(std::move(store).error());
    if (!*store) return SignedOut();
    SignedOut result;
    auto login = (*store)->read();
    const bool revocable = account != Account::google || disconnect;
    // This comes before remove(): in the other order, a process that ended between the two would
    // leave tokens that are valid at the issuer and known to nobody here.
    if (login && *login && revocable) result.revocation = keep(account, **login);
    auto removed = (*store)->remove();
    if (!removed || !removed->removed) {
        // The login is still there, or there was none to remove. The entry is taken back, or a
        // later sweep would revoke tokens that may be in use.
        if (result.revocation && result.revocation->claim)
            finish_sign_out(kind_of(account), result.revocation->tokens, *result.revocation->claim, true);
        result.revocation.reset();
    }
    if (!removed) return failed(std::move(removed).error());
    note_login_choice();
    result.removed = removed->removed;
    result.unsynced = removed->unsynced;
    // What never was a login of the maker's needs no warning.
    result.unreadable = !login && login.error() != "InvalidAuthSession";
    // Otherwise the next login would take over the team of the one just signed out.
    if (account == Account::brantel) write_kept_team((*store)->folder(), {});
    return result;
}

// A hopeless error settles the entry as well, but is answered with not_confirmed. A network error
// gives `later` if there is a claim, and not_confirmed if there is none.
Revoked revoke(const Revocation& revocation, const Cancel& cancel) {
    auto done = revoke_tokens(revocation.account, revocation.tokens, cancel);
    const std::string_view source = config::credential_source_word(source_of(revocation.account));
    if (!done) trace("auth", "outcome=revoke_failed source={} err={}", source, done.error().name);
    const bool settled = done || is_hopeless(done.error());
    if (revocation.claim)
        finish_sign_out(kind_of(revocation.account), revocation.tokens, *revocation.claim, settled);
    if (done) return Revoked::done;
    return revocation.claim && !settled ? Revoked::later : Revoked::not_confirmed;
}

// The queue chooses and claims the entries; this adds how a token of the account is revoked. The
// SignOutKind as first argument selects the queue's overload, so it doesn't call itself.
SignOutSweep sweep_sign_outs(Account account, const std::function<void()>& begins, const Cancel& cancel) {
    return sweep_sign_outs(
        kind_of(account),
        [account](const KeptSignOut& tokens, const Cancel& stop) {
            return revoke_tokens(account, tokens, stop);
        },
        begins, cancel);
}

// The list takes no entry without a refresh token. Otherwise the tokens are in it before the
// sending starts, so what the end of the process cuts off is left to a later sweep.
void give_up_login(Account account, const Login& login) {
    // Revoking a token of Google's disconnects the account, with the login that stays or comes.
    if (account == Account::google || login.refresh_token.empty()) return;
    revoke_in_background(keep(account, login));
}

}  // namespace zelk::providers
