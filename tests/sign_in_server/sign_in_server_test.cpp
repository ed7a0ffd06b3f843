/*
 * Both tests talk to the sign-in server over HTTP: ask() posts a form built with the OAuth
 * helpers, and browse() plays the person who agrees. The first follows a device from its code
 * through polling to tokens and their renewal, the second redeems one authorization code with DPoP
 * proofs. The order of requests matters, as what the server has already seen decides its next
 * answer.
 */
#include "tests/sign_in_server/sign_in_server.h"

#include <gtest/gtest.h>

#include "base/crypto/p256.h"
#include "base/json/json.h"
#include "base/net/oauth.h"
#include "base/sync/deadline.h"

namespace zelk::test {
namespace {

http::Response ask(const std::string& url, std::vector<oauth::Field> fields,
                   const http::Headers& headers = {}) {
    const Secret form = oauth::form(fields);
    http::Request request = oauth::form_request(*Url::parse(url), form);
    request.headers.insert(request.headers.end(), headers.begin(), headers.end());
    // A request that fails on the way becomes an empty response, which the expectations then turn
    // down.
    return http::Client::shared().send(request, Cancel::never()).value_or(http::Response{});
}

TEST(SignInServer, GivesADeviceItsTokensAndRefusesAUsedOne) {
    ModelServer server(tiny_model);
    SignInServer sign_in(server);
    const auto device = oauth::read_device_code(
        ask(server.url("/device/code"), {{"client_id", "c"}, {"scope", "openid offline_access"}}));
    ASSERT_TRUE(device);
    auto poll = [&] {
        return oauth::read_answer(
            ask(server.url("/token"), {{"grant_type", "urn:ietf:params:oauth:grant-type:device_code"},
                                       {"client_id", "c"},
                                       {"device_code", device->code.reveal()}}));
    };
    EXPECT_EQ(poll().error(), "AuthorizationPending");
    // This poll follows the first at once, while the server wants a second between them.
    EXPECT_EQ(poll().error(), "SlowDown");
    // With no interval the test can go on polling without sleeping.
    sign_in.set_device_life(std::chrono::seconds(600), std::chrono::seconds(0));
    EXPECT_EQ(browse(device->address).status, 200);
    poll();  // still within the first interval
    const auto answer = poll();
    ASSERT_TRUE(answer);
    const auto tokens = oauth::read_tokens(*answer);
    ASSERT_TRUE(tokens);
    EXPECT_TRUE(sign_in.accepts(tokens->access.reveal()));

    // One form is sent twice: the first use spends the refresh token, the second is the forbidden
    // one.
    const std::vector<oauth::Field> renewal = {
        {"grant_type", "refresh_token"}, {"client_id", "c"}, {"refresh_token", tokens->refresh.reveal()}};
    EXPECT_EQ(ask(server.url("/token"), renewal).status, 200);
    EXPECT_EQ(ask(server.url("/token"), renewal).status, 400);
    EXPECT_FALSE(sign_in.accepts(tokens->access.reveal())) << "who uses a token twice loses the sign-in";
}

TEST(SignInServer, WantsGoogleProofsWithItsNonceAndTheRightTime) {
    ModelServer server(tiny_model);
    SignInServer sign_in(server);
    sign_in.set_clock_ahead(std::chrono::hours(24));
    const std::string verifier = oauth::random_token(), back = server.url("/oauth2callback");
    // The browser stops before the redirect, so nobody has to answer at the callback and the code
    // can be read from the address bar.
    const Visit visit =
        browse(server.url("/google/o/oauth2/v2/auth?response_type=code&client_id=c&state=s&nonce=n"
                          "&code_challenge_method=S256&code_challenge=" +
                          oauth::pkce_challenge(verifier) + "&redirect_uri=" + percent_encode(back)),
               "alex", false);
    // This takes everything up to the end, so the code has to be the last parameter.
    const std::string code = visit.address.substr(visit.address.find("code=") + 5);
    const auto key = P256Key::generate();
    const std::string url = server.url("/google/token");
    std::string nonce;
    int64_t now = wall_ms() / 1000;
    std::vector<std::string> words;
    // Try 0 has no nonce and is given one; try 1 has it but our time, a day behind; try 2 has the
    // right time but needs a newer nonce; try 3 passes. The code stays the same, so a refusal
    // mustn't use it up.
    for (int i = 0; i < 4; ++i) {
        const http::Response response =
            ask(url,
                {{"grant_type", "authorization_code"},
                 {"code", code},
                 {"code_verifier", verifier},
                 {"redirect_uri", back},
                 {"client_id", "c"},
                 {"client_secret", "hush-hush"}},
                {{"DPoP", *oauth::dpop_proof(*key, url, now, std::to_string(i), nonce)}});
        if (const std::string_view next = response.header("DPoP-Nonce"); !next.empty()) nonce = next;
        if (!response.header("Date").empty()) now += 24 * 3600;
        const auto answer = json::Document::parse(response.body);
        // An answer without an error adds an empty word, which is how success looks in the list.
        words.emplace_back((*answer)["error"].text());
    }
    EXPECT_EQ(words,
              (std::vector<std::string>{"use_dpop_nonce", "invalid_dpop_proof", "use_dpop_nonce", ""}));
}

}  // namespace
}  // namespace zelk::test
