/*
 * Runs whole sign-ins against the issuers that `people` plays, with test::browse() as the person's
 * browser. A test starts a SignIn, visits the address from its state, waits on the descriptor
 * until the stage changes, and takes the result. It then compares that with what read_login()
 * finds in the store and with the revocations that the issuers counted. Revocations run beside the
 * test, so finish_sign_in_work() has to come before they are counted.
 */
#include "engine/providers/auth/sign_in.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>

#include <thread>

#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/net/oauth_callback.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/auth/sign_out.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk::providers {
namespace {

using test::Endpoint;
using Stage = SignIn::Stage;

class SigningIn : public testing::Test, protected test::SignedInHome {
protected:
    // This runs before the destructor of SignedInHome, so that work on other threads can end while
    // the home and `people` still exist.
    ~SigningIn() override { finish_sign_in_work(); }

    SignIn start(Account account, SignInWishes wishes = {}) {
        auto started = SignIn::start(account, std::move(wishes));
        EXPECT_TRUE(started) << started.error().name;
        return std::move(*started);
    }

    // Waits as those who show a sign-in do.
    static SignIn::State wait_past(SignIn& sign_in, Stage stage) {
        for (;;) {
            // Reading the state resets the descriptor, so it comes before poll(): a change between
            // the two calls makes the descriptor readable again and isn't missed.
            SignIn::State state = sign_in.state();
            if (state.stage != stage) return state;
            pollfd change{sign_in.fd(), POLLIN, 0};
            // After 20 s without a change the old state is returned, so that a stuck sign-in fails
            // the caller's check instead of hanging the test.
            if (::poll(&change, 1, 20'000) != 1) return state;
        }
    }
    // Boils a sign-in down to one string to compare: "signed in" or the name of the error. It uses
    // up the result, which take() gives only once.
    static std::string ending(SignIn& sign_in) {
        wait_past(sign_in, Stage::waiting);
        auto taken = sign_in.take();
        return taken ? "signed in" : std::string(taken.error().name);
    }

    // Asks the store, not the SignIn. "none" stands for a login that is absent as well as for one
    // that can't be read.
    std::string refresh_token(Account account) {
        auto login = read_login(account);
        return login && *login ? std::string((*login)->refresh_token.reveal()) : "none";
    }
};

// These are the flows whose browser comes back to this machine. The token handed out has to be the
// saved one, and one that the issuer accepts.
TEST_F(SigningIn, TheBrowserBringsTheLoginAndGetsItsPage) {
    for (Account account : {Account::codex, Account::grok, Account::google}) {
        SignIn sign_in = start(account);
        const test::Visit visit = test::browse(sign_in.state().address);
        EXPECT_EQ(visit.status, 200);
        EXPECT_TRUE(visit.page.contains("Authorization complete"));
        wait_past(sign_in, Stage::waiting);
        auto taken = sign_in.take();
        ASSERT_TRUE(taken) << taken.error().name;
        EXPECT_TRUE(taken->saved);
        EXPECT_TRUE(people.accepts(taken->credential.token.reveal()));
        EXPECT_EQ(sign_in.take().error(), "SignInUnfinished") << "once";
        auto login = read_login(account);
        ASSERT_TRUE(login && *login);
        EXPECT_TRUE((*login)->access_token == taken->credential.token);
        EXPECT_FALSE(taken->credential.account_id.empty());
    }
}

TEST_F(SigningIn, TheCodeOnAnyDeviceLeadsToATeam) {
    // The escape sequence in the first name would clear a terminal, so the slug "one" has to be
    // shown in its place.
    people.set_teams(
        {{.id = "t1", .slug = "one", .name = "One\x1b[2J"}, {.id = "t2", .slug = "two", .name = "Two"}});
    SignIn sign_in = start(Account::brantel, {.ask_team = true});
    const SignIn::State shown = wait_past(sign_in, Stage::preparing);
    ASSERT_EQ(shown.stage, Stage::waiting) << shown.error.name;
    EXPECT_FALSE(shown.code.empty());
    EXPECT_EQ(test::browse(shown.address).status, 200);
    const SignIn::State asked = wait_past(sign_in, Stage::waiting);
    ASSERT_EQ(asked.stage, Stage::team) << asked.error.name;
    EXPECT_EQ(asked.teams[0].name, "one") << "its own name can't be shown";
    EXPECT_EQ(refresh_token(Account::brantel), "none") << "not before the team is chosen";
    // The index counts in `teams`, so 1 is "t2".
    sign_in.choose_team(1);
    EXPECT_EQ(wait_past(sign_in, Stage::team).stage, Stage::signed_in);
    EXPECT_EQ((*read_login(Account::brantel))->team_id, "t2");

    // The next login keeps the team unasked, and the old one's tokens are revoked.
    SignIn next = start(Account::brantel);
    test::browse(wait_past(next, Stage::preparing).address);
    EXPECT_EQ(ending(next), "signed in");
    EXPECT_EQ((*read_login(Account::brantel))->team_id, "t2");
    finish_sign_in_work();
    // One login of brantel's takes two requests, for its refresh token and for its access token.
    EXPECT_EQ(people.count("zelk", Endpoint::revocation), 2);
}

// t1 lets the first login in, while t2 answers the second with 403. take() succeeds even then:
// `saved` and `teams` carry the refusal, not an error.
TEST_F(SigningIn, ATeamThatRefusesTheNewLoginLeavesTheOldOne) {
    people.set_teams({{.id = "t1", .slug = "one", .name = "One"},
                      {.id = "t2", .slug = "two", .name = "Two", .gateway_status = 403}});
    SignIn first = start(Account::brantel, {.team_id = "t1"});
    EXPECT_TRUE(wait_past(first, Stage::preparing).address.contains("team_id=t1"));
    test::browse(first.state().address);
    EXPECT_EQ(ending(first), "signed in");
    const std::string before = refresh_token(Account::brantel);

    SignIn second = start(Account::brantel, {.team_id = "t2"});
    test::browse(wait_past(second, Stage::preparing).address);
    wait_past(second, Stage::waiting);
    auto taken = second.take();
    ASSERT_TRUE(taken) << taken.error().name;
    EXPECT_FALSE(taken->saved);
    EXPECT_EQ(taken->teams[1].access, Team::Access::refused);
    EXPECT_EQ(refresh_token(Account::brantel), before);
    finish_sign_in_work();
    EXPECT_EQ(people.count("zelk", Endpoint::revocation), 2) << "both tokens of the new login";
}

TEST_F(SigningIn, StrangersThatCallDisturbNobody) {
    for (Account account : {Account::codex, Account::grok, Account::google}) {
        SignIn sign_in = start(account);
        const std::string address = sign_in.state().address;
        // 13 is the length of "redirect_uri=". The value ends at the next '&' or, if there is
        // none, at the end of the string.
        const size_t at = address.find("redirect_uri=") + 13;
        const std::string back = *oauth::decode_form_value(address.substr(at, address.find('&', at) - at));
        auto url = *Url::parse(back);
        // The requests below then go to the same IPv4 loopback address as the raw sockets,
        // whatever host the redirect names.
        url.host = "127.0.0.1";
        // Browsers open connections ahead of time; a program may open hundreds and say nothing.
        std::vector<Fd> silent;
        for (int i = 0; i < 300; ++i) {
            silent.emplace_back(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
            sockaddr_in to{
                .sin_family = AF_INET, .sin_port = htons(url.port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
            ASSERT_EQ(::connect(silent.back().get(), reinterpret_cast<sockaddr*>(&to), sizeof to), 0);
            // Every third connection, 100 of the 300, sends the first letter of a request and
            // stops there.
            if (i % 3 == 0) (void)::send(silent.back().get(), "G", 1, MSG_NOSIGNAL);
        }
        // None of these carries the state of this sign-in, so each gets 404 and must not end it,
        // not even the one that reports access_denied. The real visit then has to succeed while
        // the silent connections are still open.
        for (std::string query :
             {"?code=x&state=guessed", "?error=access_denied&state=guessed", "?code=x", ""}) {
            http::Request request{.url = url, .reuse = false};
            request.url.target += query;
            auto answer = http::Client::shared().send(request, Cancel::never());
            EXPECT_EQ(answer ? answer->status : 0, 404) << query;
        }
        EXPECT_TRUE(test::browse(address).page.contains("Authorization complete"));
        EXPECT_EQ(ending(sign_in), "signed in");
    }
}

TEST_F(SigningIn, WhatTheBrowserCantBringIsPasted) {
    SignIn grok = start(Account::grok);
    std::string address = test::browse(grok.state().address, "alex", false).address;
    // A refused paste leaves the sign-in going, so the right code still works afterwards, even
    // with blanks and a newline around it.
    EXPECT_EQ(grok.paste("two words").error(), "InvalidGrokAuthorizationCode");
    EXPECT_TRUE(grok.paste("  " + *oauth::query_value(address.substr(address.find('?') + 1), "code") + "\n"));
    EXPECT_EQ(ending(grok), "signed in");

    SignIn google = start(Account::google);
    address = test::browse(google.state().address, "alex", false).address;
    // substr(4) cuts off "http", so only the scheme differs; the next address differs only by its
    // fragment. Either is enough for a refusal.
    EXPECT_EQ(google.paste("https" + address.substr(4)).error(), "InvalidGoogleCallbackUrl");
    EXPECT_EQ(google.paste(address + "#x").error(), "InvalidGoogleCallbackUrl");
    std::string other = address;
    // Overwrites the first three characters of the state: "state=abcdef" would become
    // "state=olddef".
    other.replace(other.find("state=") + 6, 3, "old");
    EXPECT_EQ(google.paste(other).error(), "GoogleOAuthStateMismatch");
    EXPECT_TRUE(google.paste(address + " \n"));
    EXPECT_EQ(ending(google), "signed in");
}

TEST_F(SigningIn, WhatGoesWrongSavesNothing) {
    struct Case {
        Account account;
        const char *endpoint, *how, *error;
    };
    for (const Case& c : {Case{Account::codex, "token", "hotel", "InvalidChatGptOAuthResponse"},
                          Case{Account::grok, "user_info", "busy", "GrokUserInfoRequestFailed"},
                          Case{Account::codex, "token", "endless", "OAuthResponseTooLarge"},
                          Case{Account::google, "token", "no-scope", "GoogleScopeMissing"},
                          Case{Account::google, "token", "old-nonce", "GoogleIdTokenInvalidNonce"},
                          Case{Account::google, "token", "other-client", "GoogleIdTokenInvalidAudience"},
                          Case{Account::google, "token", "old-token", "GoogleIdTokenExpired"},
                          Case{Account::brantel, "discovery", "elsewhere", "InvalidE2EOAuthEndpoint"},
                          Case{Account::brantel, "token", "access_denied", "AccessDenied"},
                          Case{Account::brantel, "teams", "busy", "TeamRequestFailed"}}) {
        people.misbehave(c.endpoint, c.how, c.account == Account::google ? 2 : 1);  // it wants a nonce first
        SignIn sign_in = start(c.account);
        // When discovery fails, brantel never gets as far as an address, so there is nothing to
        // visit and an empty Visit is used.
        const std::string address = wait_past(sign_in, Stage::preparing).address;
        const test::Visit visit = address.empty() ? test::Visit() : test::browse(address);
        // Only a browser that comes back to this machine can be shown the failure. With brantel it
        // stays at the issuer.
        EXPECT_EQ(visit.page.contains("Authorization failed"), c.account != Account::brantel) << c.how;
        EXPECT_EQ(ending(sign_in), c.error) << c.how;
        // The cases share one home, so this also shows that no earlier case left a login for the
        // account.
        EXPECT_EQ(refresh_token(c.account), "none") << c.how;
    }
    SignIn refused = start(Account::google);
    test::browse(refused.state().address, "nobody");
    EXPECT_EQ(ending(refused), "GoogleAccessDenied");
}

TEST_F(SigningIn, AWrongClockHindersNobody) {
    // The issuers' clock is a day ahead of this machine's, and that alone must not fail the
    // sign-in. A token that has really expired is still refused, as "old-token" above shows.
    people.set_clock_ahead(std::chrono::hours(24));
    SignIn sign_in = start(Account::google);
    EXPECT_TRUE(test::browse(sign_in.state().address).page.contains("Authorization complete"));
    EXPECT_EQ(ending(sign_in), "signed in");
}

TEST_F(SigningIn, AGrantThatComesTooLateIsRevoked) {
    // The answer to the token request is held back until release(), which leaves time to give up
    // in the middle of the exchange.
    people.misbehave("codex.token", "held");
    std::thread browser;
    {
        SignIn sign_in = start(Account::codex);
        // The thread gets its own copy of the address, since `sign_in` is destroyed while the
        // thread still runs.
        browser = std::thread([address = sign_in.state().address] {
            EXPECT_TRUE(test::browse(address).page.contains("Authorization failed"));
        });
        while (people.count("codex", Endpoint::token) == 0) std::this_thread::yield();
    }  // the person leaves
    // The token request had arrived before the sign-in was given up, so the issuer now grants
    // tokens that nobody waits for.
    people.release();
    browser.join();
    finish_sign_in_work();
    EXPECT_EQ(refresh_token(Account::codex), "none");
    // For codex only the refresh token is sent, so one request is enough.
    EXPECT_EQ(people.count("codex", Endpoint::revocation), 1);
}

}  // namespace
}  // namespace zelk::providers
