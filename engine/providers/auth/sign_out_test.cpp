/*
 * Checks that signing out removes the login here at once, and that tokens whose revocation failed
 * are kept, tried again and in the end given up. SigningOut signs in against the test server of
 * SignedInHome, signs out while the issuer is busy and lets a sweep finish the work. KeptSignOuts
 * goes to the queue directly, with a temporary folder, a test clock and a callback in place of an
 * issuer. Its entries are kept under a claim and then finished as unsettled, which frees them for
 * a sweep.
 */
#include "engine/providers/auth/sign_out.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "base/sync/deadline.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/auth/sign_in.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk::providers {
namespace {

using test::Endpoint;

class SigningOut : public testing::Test, protected test::SignedInHome {
protected:
    // Runs before the SignedInHome base is destroyed, so the work of a sign-in has ended while
    // what the base holds still exists.
    ~SigningOut() override { finish_sign_in_work(); }

    // Goes through a whole sign-in and answers the access token as plain text, so that a test can
    // ask the server later whether it is still accepted.
    std::string sign_in(Account account) {
        auto started = SignIn::start(account);
        while (started->state().address.empty()) std::this_thread::yield();
        test::browse(started->state().address);
        while (started->state().stage < SignIn::Stage::signed_in) std::this_thread::yield();
        // The wait above ends at signed_in or any later stage, so whether the sign-in worked shows
        // only here.
        auto taken = started->take();
        EXPECT_TRUE(taken) << taken.error().name;
        return std::string(taken->credential.token.reveal());
    }
    std::string list(const std::string& name) const {
        return folder.read("state/" + name + "-revocations.json");
    }
};

TEST_F(SigningOut, IsDoneHereAtOnceAndAtTheIssuerWhenItCan) {
    struct Row {
        Account account;
        const char *issuer, *list;
    };
    for (const Row& row : {Row{Account::codex, "codex", "chatgpt"}, Row{Account::grok, "grok", "grok"},
                           Row{Account::brantel, "zelk", "auth"}}) {
        const std::string token = sign_in(row.account);
        // Brantel gets a count of two and the others one: with these, revoke must end as later and
        // the sweep below must still get through.
        people.misbehave(std::string(row.issuer) + ".revocation", "busy",
                         row.account == Account::brantel ? 2 : 1);
        auto out = sign_out(row.account);
        ASSERT_TRUE(out && out->revocation);
        EXPECT_TRUE(out->removed);
        EXPECT_FALSE(*read_login(row.account));
        EXPECT_EQ(revoke(*out->revocation, Cancel::never()), Revoked::later);
        EXPECT_TRUE(people.accepts(token));

        int begun = 0;
        SignOutSweep sweep = sweep_sign_outs(row.account, [&] { ++begun; }, Cancel::never());
        EXPECT_EQ(sweep.revoked, 1u) << row.issuer;
        EXPECT_EQ(begun, 1);
        EXPECT_FALSE(people.accepts(token));
        EXPECT_EQ(list(row.list), "") << "nothing is left to do";
        // A second sign-out finds no login. That is no error; only removed is false.
        EXPECT_FALSE(sign_out(row.account)->removed);
    }
}

TEST_F(SigningOut, GooglesAccountStaysConnectedUnlessAsked) {
    sign_in(Account::google);
    EXPECT_FALSE(sign_out(Account::google)->revocation);
    sign_in(Account::google);
    people.misbehave("google.revocation", "busy", 9);
    auto out = sign_out(Account::google, true);
    ASSERT_TRUE(out->revocation);
    EXPECT_EQ(revoke(*out->revocation, Cancel::never()), Revoked::later);
    // The next sign-in tries it once more before, and never after: that would end the new login.
    const int tries = people.count("google", Endpoint::revocation);
    sign_in(Account::google);
    EXPECT_EQ(people.count("google", Endpoint::revocation), tries + 1);
    people.misbehave("google.revocation", "", 0);
    const SignOutSweep sweep = sweep_sign_outs(Account::google, {}, Cancel::never());
    // The sweep sent no request: the entry that the new sign-in gave up is only counted in
    // to_tell.
    EXPECT_EQ(people.count("google", Endpoint::revocation), tries + 1);
    EXPECT_EQ(sweep.to_tell, 1u);
}

TEST_F(SigningOut, ADamagedLoginGoesToo) {
    // The JSON breaks off, so no token can be had from it. The file must go all the same, with
    // unreadable set and no revocation to send.
    folder.write("state/grok-auth.json", "{\"version\":1,");
    auto out = sign_out(Account::grok);
    ASSERT_TRUE(out);
    EXPECT_TRUE(out->removed && out->unreadable && !out->revocation);
    EXPECT_EQ(::access((folder / "state/grok-auth.json").c_str(), F_OK), -1);
}

class KeptSignOuts : public testing::Test {
protected:
    static KeptSignOut tokens(const std::string& refresh, const std::string& server = {}) {
        KeptSignOut one;
        one.refresh_token = Secret(refresh);
        one.server_url = server;
        return one;
    }
    // For a later try: the first one failed.
    static void keep(const KeptSignOut& one) {
        // The claim is held by this living process, so a sweep would pass the entry over.
        // Finishing it with false gives the claim back and leaves the entry in the list.
        const auto claim = keep_sign_out_for_sending(SignOutKind::mcp, one);
        ASSERT_TRUE(claim);
        finish_sign_out(SignOutKind::mcp, one, *claim, false);
    }
    // Works off the list; answers whom it asked.
    std::string sweep(const std::string& failing = {}) {
        std::string asked;
        last = sweep_sign_outs(
            SignOutKind::mcp,
            [&](const KeptSignOut& one, const Cancel&) -> Result<void> {
                asked += one.refresh_token.reveal();
                // Looks for the token inside the string, so "a" fails only the entry a. The empty
                // default fails none, as a refresh token is never empty.
                if (failing.contains(one.refresh_token.reveal())) return fail("Timeout");
                return {};
            },
            {}, Cancel::never());
        return asked;
    }
    std::string file() const { return folder.read("mcp-revocations.json"); }

    // Must stay before state, which takes its path from here when it is constructed.
    test::TempFolder folder;
    test::TempEnvironment state{"ZELK_HOME", folder.path().c_str()};
    SignOutSweep last;
};

TEST_F(KeptSignOuts, AreWrittenAsOtherVersionsReadThem) {
    TestClock clock(1'000'000);
    KeptSignOut one = tokens("r\"1", "https://s.example");
    one.client_id = "c";
    one.client_secret = Secret("hush");
    keep(one);
    EXPECT_EQ(file(),
              R"({"version":1,"entries":[{"saved_at_ms":1000000,"refresh_token":"r\"1","client_id":"c",)"
              R"("client_secret":"hush","server_url":"https://s.example"}]})"
              "\n");
    // Keeping the same refresh token again claims the entry that is there, so settling it once
    // empties the file. The claim lasts 17 seconds: from 1,000,000 to 1,017,000.
    const SendingClaim claim = *keep_sign_out_for_sending(SignOutKind::mcp, one);
    EXPECT_TRUE(file().contains(R"(,"sender_pid":)" + std::to_string(::getpid()) +
                                R"(,"sending_until_ms":1017000})"));
    finish_sign_out(SignOutKind::mcp, one, claim, true);
    EXPECT_EQ(file(), "");
    EXPECT_EQ(keep_sign_out_for_sending(SignOutKind::mcp, tokens("")).error(), "InvalidKeptSignOut");
}

TEST_F(KeptSignOuts, WaitForTheirServerAndForOtherProcesses) {
    TestClock clock(1'000'000);
    for (const char* token : {"a", "b"}) keep(tokens(token, "one"));
    keep(tokens("c", "two"));
    ASSERT_TRUE(keep_sign_out_for_sending(SignOutKind::mcp, tokens("d", "three")));  // by a living process
    EXPECT_EQ(sweep("a"), "ac") << "b would wait for the same server";
    // At 1,018,000 the claim on d, which ended at 1,017,000, has run out. c was revoked by the
    // first sweep, so a, b and d are left.
    clock.advance(18'000);  // whoever had d is too late
    EXPECT_EQ(sweep(), "abd");
    EXPECT_EQ(file(), "");

    // Its process died.
    const pid_t child = ::fork();
    // The child claims e under its own pid and leaves with _exit, which skips the exit handlers
    // copied from the parent. The clock stands still, so only the end of that process can free the
    // claim.
    if (child == 0) ::_exit(keep_sign_out_for_sending(SignOutKind::mcp, tokens("e")) ? 0 : 1);
    int status = 1;
    ::waitpid(child, &status, 0);
    ASSERT_EQ(status, 0);
    EXPECT_EQ(sweep(), "e");
}

TEST_F(KeptSignOuts, TellOnceWhatHadToBeGivenUp) {
    TestClock clock(1'000'000);
    for (char token = 'a'; token <= 'j'; ++token) keep(tokens(std::string(1, token)));
    // A list holds 8 entries: i pushes out a, and j pushes out b. These two are what to_tell
    // counts.
    EXPECT_EQ(sweep(), "cdefghij");
    EXPECT_EQ(last.to_tell, 2u);
    // Copied because the next sweep overwrites last, while settle_telling needs the claim of the
    // sweep that reported the two.
    const SignOutSweep first = last;
    sweep();
    EXPECT_EQ(last.to_tell, 0u) << "somebody is telling it";
    settle_telling(SignOutKind::mcp, first, false);
    sweep();
    EXPECT_EQ(last.to_tell, 2u);
    settle_telling(SignOutKind::mcp, last, true);
    EXPECT_EQ(file(), "");

    keep(tokens("old"));
    // One millisecond past 30 days, which are 2,592,000,000 ms: too many for a 32-bit int, hence
    // the ll.
    clock.advance(30ll * 24 * 3600 * 1000 + 1);
    EXPECT_EQ(sweep(), "");
    EXPECT_EQ(last.to_tell, 0u) << "its tokens have expired by now";
    folder.write("mcp-revocations.json", "{}");
    EXPECT_EQ(sweep(), "");
    EXPECT_EQ(last.to_tell, 1u);
}

}  // namespace
}  // namespace zelk::providers
