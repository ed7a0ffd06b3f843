#include "engine/providers/auth/login_renewal.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "engine/providers/auth/login_store.h"
#include "engine/providers/auth/sign_in.h"
#include "engine/providers/auth/sign_out.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk::providers {
namespace {

using std::chrono::seconds;
using test::Endpoint;

class LoginRenewal : public testing::Test, protected test::SignedInHome {
protected:
    ~LoginRenewal() override { finish_sign_in_work(); }

    void sign_in(Account account, seconds life = seconds(3600)) {
        people.set_token_life(life);
        auto started = SignIn::start(account);
        ASSERT_TRUE(started) << started.error().name;
        while (started->state().address.empty()) std::this_thread::yield();
        test::browse(started->state().address);
        while (started->state().stage < SignIn::Stage::signed_in) std::this_thread::yield();
        ASSERT_TRUE(started->take());
        people.set_token_life(seconds(3600));
    }

    static std::string ask(Account account, Renewal renewal, const Secret* refused = nullptr) {
        auto found = account_credential(account, renewal, refused, Cancel::never());
        if (!found) return std::string(found.error().name);
        return *found ? std::string((*found)->token.reveal()) : "none";
    }
    static std::string saved(Account account) { return ask(account, Renewal::never); }
    int renewals(std::string_view issuer) const { return people.count(issuer, Endpoint::token) - 1; }
};

TEST_F(LoginRenewal, ATokenIsRenewedOnceWhenItIsDueOrWasRefused) {
    struct Row {
        Account account;
        const char* issuer;
    };
    for (const Row& row :
         {Row{Account::codex, "codex"}, Row{Account::grok, "grok"}, Row{Account::google, "google"}}) {
        sign_in(row.account, seconds(50));
        const int before = people.count(row.issuer, Endpoint::token);
        const std::string first = saved(row.account);
        std::vector<std::jthread> all;
        std::atomic<int> renewed = 0;
        for (int i = 0; i < 20; ++i)
            all.emplace_back([&] {
                const std::string token = ask(row.account, Renewal::when_due);
                renewed += token != first && people.accepts(token);
            });
        all.clear();
        EXPECT_EQ(renewed, 20);
        // Google may ask for another proof first.
        EXPECT_LE(people.count(row.issuer, Endpoint::token) - before, row.account == Account::google ? 2 : 1);

        const std::string second = saved(row.account);
        EXPECT_EQ(ask(row.account, Renewal::when_due), second);
        const Secret old(first), refused(second);
        EXPECT_EQ(ask(row.account, Renewal::if_still_saved, &old), second) << "another process was faster";
        const std::string third = ask(row.account, Renewal::if_still_saved, &refused);
        EXPECT_NE(third, second);
        EXPECT_TRUE(people.accepts(third));
    }
}

TEST_F(LoginRenewal, OnlyTheIssuersOwnWordOrAnotherAccountEndsALogin) {
    struct Case {
        Account account;
        const char *endpoint, *how, *answer;  // "": another token
        bool stays;
    };
    for (const Case& c :
         {Case{Account::codex, "token", "hotel", "InvalidChatGptOAuthResponse", true},
          Case{Account::codex, "token", "endless", "OAuthResponseTooLarge", true},
          Case{Account::codex, "token", "busy", "ChatGptOAuthRequestFailed", true},
          Case{Account::codex, "token", "no-refresh-token", "", true},
          Case{Account::codex, "token", "invalid_request", "ChatGptOAuthRequestFailed", true},
          Case{Account::codex, "token", "refresh_token_reused", "CredentialRefreshRejected", false},
          Case{Account::codex, "token", "other-account", "ChatGptAccountChanged", false},
          Case{Account::grok, "user_info", "busy", "", true},
          Case{Account::grok, "token", "invalid_grant", "CredentialRefreshRejected", false},
          Case{Account::google, "token", "no-scope", "", true},
          Case{Account::google, "token", "invalid_grant", "GoogleSignInRequired", false},
          Case{Account::brantel, "discovery", "hotel", "InvalidOAuthResponse", true},
          Case{Account::brantel, "discovery", "invalid_grant", "InvalidGrant", true},
          Case{Account::brantel, "token", "no-refresh-token", "", true},
          Case{Account::brantel, "token", "invalid_grant", "InvalidGrant", false}}) {
        if (saved(c.account) == "none") sign_in(c.account);
        const std::string before = saved(c.account);
        people.misbehave(c.endpoint, c.how);
        const std::string answer = ask(c.account, Renewal::always);
        const std::string now = saved(c.account);
        EXPECT_EQ(answer, *c.answer ? c.answer : now) << c.how;
        EXPECT_EQ(now, !c.stays ? "none" : *c.answer ? before : answer) << c.how;
        EXPECT_EQ(people.accepts(now), c.stays) << c.how;
    }
}

TEST_F(LoginRenewal, GoesOnWithoutWhoAskedForIt) {
    sign_in(Account::codex);
    const std::string before = saved(Account::codex);
    people.misbehave("codex.token", "held");
    Cancel cancel;
    std::jthread asks([&] {
        auto found = account_credential(Account::codex, Renewal::always, nullptr, cancel);
        EXPECT_EQ(found.error(), "Cancelled");
    });
    while (renewals("codex") == 0) std::this_thread::yield();
    cancel.request();
    asks.join();
    people.release();
    finish_sign_in_work();  // the process ends
    EXPECT_NE(saved(Account::codex), before);
    EXPECT_TRUE(people.accepts(saved(Account::codex)));
}

TEST_F(LoginRenewal, WhereItCantBeDoneTheTokenStillServesItsTime) {
    sign_in(Account::grok, seconds(50));
    const std::string token = saved(Account::grok);
    people.misbehave("grok.token", "busy", 5);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(ask(Account::grok, Renewal::when_due), token) << "good for 50 seconds";
    EXPECT_EQ(renewals("grok"), 1);

    sign_in(Account::codex, seconds(50));
    const std::string good = saved(Account::codex);
    ASSERT_EQ(::chmod((folder / "state/chatgpt-auth.json").c_str(), 0400), 0);  // can't be replaced
    EXPECT_EQ(ask(Account::codex, Renewal::when_due), good);
    EXPECT_EQ(renewals("codex"), 0) << "it would cost the login";
}

TEST_F(LoginRenewal, WhatTheDiskDoesntTakeIsSavedLater) {
    sign_in(Account::codex);
    const std::string file = folder / "state/chatgpt-auth.json", second_name = folder / "state/backup";
    people.misbehave("codex.token", "held");
    std::string renewed;
    std::jthread asks([&] { renewed = ask(Account::codex, Renewal::always); });
    while (renewals("codex") == 0) std::this_thread::yield();
    ASSERT_EQ(::link(file.c_str(), second_name.c_str()), 0);  // such a file is not replaced
    people.release();
    asks.join();
    EXPECT_TRUE(people.accepts(renewed));
    ASSERT_EQ(::unlink(second_name.c_str()), 0);
    EXPECT_FALSE(folder.read("state/chatgpt-auth.json").contains(renewed));
    EXPECT_EQ(ask(Account::codex, Renewal::when_due), renewed);
    EXPECT_TRUE(folder.read("state/chatgpt-auth.json").contains(renewed));
}

}  // namespace
}  // namespace zelk::providers
