/*
 * Ends a saved login in two places: it removes the local copy and asks the server's revocation
 * endpoint to end the token. The order matters: the tokens go into the sign-out queue, then the
 * local login is removed, then the server is asked, and the queue entry is closed or left for
 * sweep_sign_outs according to the answer. Both paths send through revoke().
 */
#include "engine/extensions/mcp/auth/sign_out.h"

#include "base/net/oauth_endpoint.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/auth/endpoint.h"
#include "engine/providers/auth/sign_out_queue.h"

namespace zelk::extensions::mcp {
namespace {

using providers::KeptSignOut;
constexpr auto kKind = providers::SignOutKind::mcp;

KeptSignOut tokens_of(const SignInKey& key, const SavedSignIn& login) {
    const bool refreshes = !login.refresh.empty();
    KeptSignOut tokens;
    // The hint says what the refresh_token field holds: without a refresh token it carries the
    // access token, hinted as access_token.
    tokens.refresh_token = refreshes ? login.refresh : login.access;
    tokens.token_type_hint = refreshes ? "refresh_token" : "access_token";
    tokens.client_id = login.client.id;
    tokens.client_secret = login.client.secret;
    tokens.client_auth = kClientMethods[login.client.method];
    tokens.revocation_endpoint = login.revocation_endpoint;
    tokens.server_url = key.url;
    return tokens;
}

// Also runs on entries kept by earlier sign-outs, so the method name, hint and endpoint are
// checked again before a token is sent anywhere.
Result<void> revoke(const KeptSignOut& tokens, const Cancel& cancel) {
    const auto method = kClientMethods.find(tokens.client_auth);
    const bool known = tokens.token_type_hint == "refresh_token" || tokens.token_type_hint == "access_token";
    if (!method || !known || tokens.client_id.empty() ||
        !oauth::check_endpoint(tokens.revocation_endpoint, tokens.server_url))
        return fail("KeptSignOutUnusable");
    const oauth::Client client{.id = tokens.client_id, .secret = tokens.client_secret, .method = *method};
    const oauth::Field fields[] = {{"token", tokens.refresh_token.reveal()},
                                   {"token_type_hint", tokens.token_type_hint}};
    const Secret form = oauth::form(fields, client);
    const Url url = TRY(Url::parse(tokens.revocation_endpoint));
    const http::Response response =
        TRY(ask_endpoint(tokens.server_url, oauth::form_request(url, form, client), cancel));

    if (response.ok()) return {};
    trace("mcp", "a revocation was answered with HTTP {}", response.status);
    return fail("RevocationRefused");
}

}  // namespace

Result<SignedOut> sign_out(const SignInKey& key, const Cancel& cancel) {
    const std::optional<SavedSignIn> login = TRY(load_sign_in(key));
    if (!login || login->revocation_endpoint.empty()) {
        // Runs even when no login was loaded; if something was removed all the same, the answer is
        // not_revoked.
        const bool removed = TRY(remove_sign_in(key));
        return login || removed ? SignedOut::not_revoked : SignedOut::was_not_signed_in;
    }
    // Kept first: nobody is left with a login that is gone here and good elsewhere.
    const KeptSignOut tokens = tokens_of(key, *login);
    const auto claim = providers::keep_sign_out_for_sending(kKind, tokens);
    auto removed = remove_sign_in(key);
    if (!removed) {
        // The login is still here and in use, so the entry is closed as settled; otherwise a later
        // sweep would revoke it.
        if (claim) providers::finish_sign_out(kKind, tokens, *claim, true);
        return std::unexpected(std::move(removed).error());
    }
    auto revoked = revoke(tokens, cancel);
    const bool settled = revoked || providers::is_hopeless(revoked.error());
    if (!revoked) trace("mcp", "{} didn't revoke a login: {}", key.name, revoked.error().name);
    if (claim) providers::finish_sign_out(kKind, tokens, *claim, settled);
    if (revoked) return SignedOut::revoked;
    // `later` needs both an entry in the queue and an error worth another try: with no claim, or a
    // hopeless error, nobody will ask again.
    return claim && !settled ? SignedOut::later : SignedOut::not_confirmed;
}

void sweep_sign_outs(const std::function<bool(const std::string& line)>& tell, const Cancel& cancel) {
    const providers::SignOutSweep sweep = providers::sweep_sign_outs(kKind, revoke, {}, cancel);
    if (!sweep.telling) return;
    providers::settle_telling(kKind, sweep,
                              tell("zelk: " + providers::dropped_sign_outs_text("MCP", sweep.to_tell)));
}

}  // namespace zelk::extensions::mcp
