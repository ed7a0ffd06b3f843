/*
 * Signs a person in by a code that he types on a page of the issuer's. The issuer's metadata gives
 * the addresses, one request gets the code, the caller's `show` hands it to the person, and a loop
 * then asks the token address until tokens come, the issuer refuses, the code runs out or the
 * caller gives up. The client id that got the code goes along through each later request and into
 * the login.
 */
#include "engine/providers/auth/device_sign_in.h"

#include <poll.h>

#include <algorithm>

#include "base/net/oauth.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/providers/auth/issuer_request.h"
#include "engine/providers/auth/kept_team.h"
#include "engine/providers/errors.h"

namespace zelk::providers {
namespace {

constexpr int kMostSilent = 4;  // tries without an answer: a network comes back

// A code belongs to the client id that asked for it. As that may be the build's own instead of the
// issuer's entry, the two stay together.
struct Asked {
    oauth::DeviceCode code;
    std::string client_id;
};

Result<oauth::DeviceCode> ask_for_code(const std::string& address, const std::string& client_id,
                                       const std::string& scope, const Cancel& cancel) {
    const oauth::Field fields[] = {{"client_id", client_id}, {"scope", scope}};
    const IssuerAnswer answer = TRY(post_form(address, fields, cancel));
    return oauth::read_device_code(answer.http);
}

// Who set a client id of his own may have one that the issuer doesn't know.
Result<Asked> ask_for_code(const std::string& address, const Issuer& issuer, const Cancel& cancel) {
    auto code = ask_for_code(address, issuer.client_id, issuer.scope, cancel);
    if (code) return Asked{std::move(*code), issuer.client_id};
    const std::string ours(config::kSignInClientId);
    // Only an unknown client is worth a second try, and only with another id than the one just
    // refused.
    if (code.error() != "InvalidClient" || ours.empty() || ours == issuer.client_id)
        return std::unexpected(std::move(code).error());
    return Asked{TRY(ask_for_code(address, ours, issuer.scope, cancel)), ours};
}

// The query goes before the fragment: "/device?x=1#top" with team "acme" becomes
// "/device?x=1&team_id=acme#top". The id isn't escaped here, so callers check it with is_team_name
// first.
std::string with_team(const std::string& address, const std::string& team_id) {
    if (team_id.empty()) return address;
    // Without a "#" find gives npos; the cut to the size keeps the last substr from throwing.
    const size_t fragment = std::min(address.find('#'), address.size());
    std::string before = address.substr(0, fragment);
    if (!before.contains('?'))
        before += '?';
    else if (!before.ends_with('?') && !before.ends_with('&'))
        before += '&';
    return before + "team_id=" + team_id + address.substr(fragment);
}

// Nothing yet, and how long to wait until the next try; or the login.
struct Tried {
    // Exactly one of the two is set: the loop reads the error unchecked when there is no login.
    std::optional<Login> login;
    std::optional<Error> error;
};
Tried try_tokens(const std::string& address, const Issuer& issuer, const Asked& asked, const Cancel& stop) {
    const oauth::Field fields[] = {{"client_id", asked.client_id},
                                   {"grant_type", "urn:ietf:params:oauth:grant-type:device_code"},
                                   {"device_code", asked.code.code.reveal()}};
    auto answer = post_form(address, fields, stop);
    if (!answer) return {.login = {}, .error = std::move(answer).error()};
    auto document = oauth::read_answer(answer->http);
    auto tokens = document ? oauth::read_tokens(*document) : std::unexpected(std::move(document).error());
    if (!tokens) return {.login = {}, .error = std::move(tokens).error()};
    if (tokens->refresh.empty()) return {.login = {}, .error = Error{"NoRefreshToken", {}}};
    // Without a lifetime there would be nothing to compute expires_at_ms from.
    if (!tokens->expires_in_s) return {.login = {}, .error = Error{"InvalidOAuthResponse", {}}};
    Login login;
    login.access_token = std::move(tokens->access);
    login.refresh_token = std::move(tokens->refresh);
    login.expires_at_ms = wall_ms() + *tokens->expires_in_s * 1000;
    login.issuer = issuer.issuer;
    login.client_id = asked.client_id;
    // What isn't told is as it was asked for.
    login.scope = tokens->scope.empty() ? issuer.scope : std::move(tokens->scope);
    login.token_type = tokens->type.empty() ? "Bearer" : std::move(tokens->type);
    return {.login = std::move(login), .error = {}};
}

}  // namespace

Result<Login> sign_in_by_device(const Issuer& issuer, const std::string& team_id,
                                const std::function<void(std::string address, std::string code)>& show,
                                const Cancel& given_up, const Cancel& stop) {
    if (!team_id.empty() && !is_team_name(team_id)) return fail("InvalidTeamId");
    const oauth::Metadata metadata = TRY(discover(issuer.issuer, given_up));
    Asked asked = TRY(ask_for_code(metadata.device, issuer, given_up));
    show(with_team(asked.code.address, team_id), asked.code.user_code);

    // The code's lifetime counts from the moment that `show` returns.
    const Deadline deadline = Deadline::in_ms(asked.code.lasts_ms);
    for (int silent = 0;;) {
        if (given_up.requested()) return fail("Cancelled");
        if (deadline.passed()) return fail("LoginTimedOut");
        // Takes `stop`, not `given_up`: giving up doesn't break off a request that may already be
        // bringing the tokens.
        Tried tried = try_tokens(metadata.token, issuer, asked, stop);
        if (tried.login) return *std::move(tried.login);
        auto pause = oauth::next_try(asked.code, *tried.error);
        const bool network = !pause && transport_failure(tried.error->name) != ModelFailure::Transport::none;
        // Counts failures in a row, so one answer from the issuer starts again at 0. Three network
        // failures are waited out, the fourth is returned.
        silent = network ? silent + 1 : 0;
        if (!pause && (!network || silent == kMostSilent)) return std::unexpected(*std::move(tried.error));
        // A network failure brings no pause of its own and takes the code's interval. The wait
        // ends early on `given_up` and at the deadline at the latest; the top of the loop tells
        // which it was.
        const Deadline next = Deadline::in_ms(pause.value_or(asked.code.interval_ms)).or_earlier(deadline);
        (void)wait_for_fd(given_up.fd(), POLLIN, next, given_up);
    }
}

}  // namespace zelk::providers
