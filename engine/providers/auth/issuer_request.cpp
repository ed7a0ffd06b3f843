/*
 * Sends requests to login issuers and reads from the answers what sign-ins and renewals need.
 * Requests go through ask_issuer, which flattens the client's errors and wraps the response so
 * that its body is wiped at the end. On top of it stand the plain form post, the discovery of
 * addresses, the post with a proof of the key, and the question whose token one holds. That last
 * one looks into the token first and asks the issuer only if the token doesn't say.
 */
#include "engine/providers/auth/issuer_request.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/net/loopback_url.h"
#include "base/net/url.h"
#include "base/sync/date.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "engine/config/service.h"

namespace zelk::providers {
namespace {

// Under a claim that is an address of the issuer's.
Result<std::optional<std::string>> codex_account(const Secret& token) {
    auto claims = oauth::token_claims(token.reveal());
    if (claims)
        for (json::Member claim : claims->root().members())
            if (claim.key.ends_with("/auth"))
                if (std::string_view id = claim.value["chatgpt_account_id"].text(); is_account_id(id))
                    return std::string(id);
    // Never answers "not known", though the type allows it: a Codex token without a usable id is
    // an error, so the user info address isn't asked for it.
    return fail("InvalidChatGptAccessToken");
}

// A token that belongs to a team says so.
Result<std::optional<std::string>> grok_team(const Secret& token) {
    auto claims = oauth::token_claims(token.reveal());
    // A token that can't be read as claims is no error here; the caller then asks the issuer.
    if (!claims) return std::nullopt;
    // The second spelling counts only where the first is absent.
    auto either = [&](std::string_view name, std::string_view other) {
        json::Value value = (*claims)[name];
        return (value ? value : (*claims)[other]).text();
    };
    if (either("principal_type", "principalType") != "Team") return std::nullopt;
    std::string_view id = either("principal_id", "principalId");
    // Falling through to "not known" would put a team's token under whatever id the user info
    // names.
    if (!is_account_id(id)) return fail("InvalidGrokAccessToken");
    return std::string(id);
}

}  // namespace

Result<IssuerAnswer> ask_issuer(const http::Request& request, const Cancel& cancel) {
    auto response = http::Client::shared().send(request, cancel);
    if (response) return IssuerAnswer(std::move(*response));
    if (response.error().error == "BodyTooLarge") return fail("OAuthResponseTooLarge");
    return std::unexpected(std::move(response).error().error);
}

Result<IssuerAnswer> post_form(const std::string& address, std::span<const oauth::Field> fields,
                               const Cancel& cancel) {
    const Url url = TRY(Url::parse(address));
    const Secret form = oauth::form(fields);
    return ask_issuer(oauth::form_request(url, form), cancel);
}

Result<oauth::Metadata> discover(const std::string& issuer, const Cancel& cancel) {
    const bool test = is_test_origin(issuer);
    // An empty issuer is refused by itself, so that it can't match an empty setting of the build.
    if (!test && (issuer.empty() || issuer != config::kSignInIssuer)) return fail("InvalidE2EOAuthIssuer");
    http::Request request;
    request.url = TRY(Url::parse(issuer + "/.well-known/openid-configuration"));
    request.headers = {{"Accept", "application/json"}};
    request.limits.total = Deadline::in_ms(15'000);
    request.limits.body_bytes = 64 << 10;
    IssuerAnswer answer = TRY(ask_issuer(request, cancel));
    oauth::Metadata metadata = TRY(oauth::read_metadata(answer.http, issuer));
    // Sign-in can't go on without these two. A missing revocation address is accepted, and the
    // loop below passes over it.
    if (metadata.token.empty() || metadata.device.empty()) return fail("InvalidOAuthResponse");
    if (test)
        for (const std::string& address : {metadata.token, metadata.device, metadata.revocation})
            if (!address.empty() && !check_loopback_url(address)) return fail("InvalidE2EOAuthEndpoint");
    return metadata;
}

Result<IssuerAnswer> ask_with_proof(const P256Key& key, const std::string& address, const Secret& form,
                                    std::string nonce, const std::function<void()>& before,
                                    const Cancel& cancel) {
    const Url url = TRY(Url::parse(address));
    int64_t now_s = wall_ms() / 1000;
    // Each flag allows one more try for its reason. The longest run: a nonce is wanted, then
    // another time, then a nonce again for the new time, and the fourth answer is returned
    // whatever it says.
    for (bool may_want_nonce = true, may_want_time = true;;) {
        before();
        // Made anew in each round, with a fresh random id, since the nonce or the time has
        // changed.
        std::string proof = TRY(oauth::dpop_proof(key, address, now_s, base64url(random_bytes(24)), nonce));
        http::Request request = oauth::form_request(url, form);
        request.headers.push_back({"DPoP", std::move(proof)});
        IssuerAnswer answer = TRY(ask_issuer(request, cancel));
        // A copy, because `answer` and its headers are gone after `continue`.
        std::string given(trim(answer.http.header("DPoP-Nonce")));
        if (answer.http.status == 400) {
            const auto refused = oauth::check_answer(answer.http);
            const std::string word = refused ? std::string() : refused.error().text;
            if (word == "use_dpop_nonce" && may_want_nonce && !given.empty()) {
                may_want_nonce = false;
                nonce = std::move(given);
                continue;
            }
            auto date = from_http_date(trim(answer.http.header("Date")));
            if (word == "invalid_dpop_proof" && may_want_time && date) {
                may_want_time = false;
                // A proof with the corrected time may be met with a new nonce, so that try is
                // given back.
                may_want_nonce = true;
                // The issuer's clock replaces ours, from milliseconds to whole seconds:
                // 1700000000999 becomes 1700000000.
                now_s = *date / 1000;
                continue;
            }
        }
        // If the answer brought no nonce, the one last sent is handed on for the next proof.
        answer.nonce = given.empty() ? std::move(nonce) : std::move(given);
        return answer;
    }
}

Result<std::optional<std::string>> account_in_token(Account account, const Secret& access_token) {
    // Whatever isn't codex is read as a Grok token, so the other accounts have no business here.
    return account == Account::codex ? codex_account(access_token) : grok_team(access_token);
}

Result<std::string> account_of_token(Account account, const Issuer& issuer, const Secret& access_token,
                                     const Cancel& cancel) {
    auto known = TRY(account_in_token(account, access_token));
    if (known) return *std::move(known);
    http::Request request;
    request.url = TRY(Url::parse(issuer.user_info));
    request.headers = {{"Authorization", "Bearer " + std::string(access_token.reveal())},
                       {"Accept", "application/json"}};
    request.limits.total = Deadline::in_ms(15'000);
    request.limits.body_bytes = 64 << 10;
    auto answer = ask_issuer(request, cancel);
    // Relies on Authorization being the first header. It comes before the returns below, so that
    // failures wipe the token too.
    wipe(request.headers.front().value);
    if (!answer) return std::unexpected(std::move(answer).error());
    if (answer->http.status != 200) return fail("GrokUserInfoRequestFailed");
    auto document = json::Document::parse(answer->http.body);
    // A body that doesn't parse leaves the id empty and meets the same check as a wrong one.
    std::string_view id = document ? (*document)["sub"].text() : std::string_view();
    if (!is_account_id(id)) return fail("InvalidGrokUserInfoResponse");
    return std::string(id);
}

// The tables are static, so the reference stays valid. Their entries go by position and are all of
// one type: a swapped pair would compile and report the wrong error.
const IssuerErrors& errors_of(Account account) {
    static constexpr IssuerErrors kBrantel{"OAuthRequestFailed", "InvalidOAuthResponse", "NoRefreshToken",
                                           "SessionChanged", "AccessDenied"};
    static constexpr IssuerErrors kCodex{"ChatGptOAuthRequestFailed", "InvalidChatGptOAuthResponse",
                                         "ChatGptRefreshTokenMissing", "ChatGptAccountChanged",
                                         "ChatGptAuthorizationFailed"};
    static constexpr IssuerErrors kGrok{"GrokOAuthRequestFailed", "InvalidGrokOAuthResponse",
                                        "GrokRefreshTokenMissing", "GrokAccountChanged",
                                        "GrokAuthorizationFailed"};
    static constexpr IssuerErrors kGoogle{"GoogleOAuthRequestFailed", "InvalidGoogleOAuthResponse",
                                          "GoogleRefreshTokenMissing", "GoogleAccountChanged",
                                          "GoogleAuthorizationFailed"};
    switch (account) {
        case Account::codex: return kCodex;
        case Account::grok: return kGrok;
        case Account::google: return kGoogle;
        case Account::brantel: break;
    }
    return kBrantel;
}

}  // namespace zelk::providers
