/*
 * Lets several zelk processes share one stored login whose access token is about to expire, and
 * watches how they renew it. The fixture signs in once with a short token life, then counts
 * requests to the issuer's token endpoint from there on. The tests start children on the same
 * state folder and trace file, and look at what happens when they compete, when one dies during
 * the renewal, and when the issuer is busy or out of reach.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include <thread>

#include "base/files/file.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/auth/sign_in.h"
#include "engine/providers/auth/sign_out.h"
#include "tests/program.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk {
namespace {

using providers::Account;

// Programs that share a login which is due for renewal.
class LoginProcesses : public testing::Test, protected test::SignedInHome {
protected:
    LoginProcesses() {
        // Only the login made here gets the short life. It is set to an hour again below, so a
        // renewed token is not due at once for the next process.
        people.set_token_life(std::chrono::seconds(50));
        auto sign_in = providers::SignIn::start(Account::brantel, {.ask_team = true});
        // The sign-in goes on by itself, so the loops below yield until it has an address to
        // browse, and then until it is through.
        sign_in->choose_team(0);
        while (sign_in->state().address.empty()) std::this_thread::yield();
        test::browse(sign_in->state().address);
        while (sign_in->state().stage < providers::SignIn::Stage::signed_in) std::this_thread::yield();
        EXPECT_TRUE(sign_in->take());
        people.set_token_life(std::chrono::hours(1));
        // Minus the count so far: if signing in took one token request, this is -1, and a total of
        // 2 later gives renewals() 1.
        renewals_ = -people.count("zelk", test::Endpoint::token);
    }
    ~LoginProcesses() override { providers::finish_sign_in_work(); }

    Child ask(const std::string& patience_ms = "60000") {
        std::vector<std::string> environment = people.environment();
        environment.push_back("ZELK_HOME=" + folder.path() + "/state");
        environment.push_back("ZELK_TRACE_LOG=" + folder.path() + "/trace");
        environment.push_back("ZELK_TEST_RECOVERY_RETRY_BUDGET_MS=" + patience_ms);
        auto child = Child::start(zelk.command({"ask", "hello"}, std::move(environment)));
        EXPECT_TRUE(child);
        return std::move(*child);
    }
    int renewals() const { return renewals_ + people.count("zelk", test::Endpoint::token); }

    test::Program zelk;
    int renewals_ = 0;
};

TEST_F(LoginProcesses, RenewItOnceAndTellNobodyTheTokens) {
    const providers::Login before = **providers::read_login(Account::brantel);
    std::vector<Child> all;
    // All eight run before the first is waited for, so they find the same old login and compete
    // for its renewal.
    for (int i = 0; i < 8; ++i) all.push_back(ask());
    for (Child& child : all) {
        auto end = child.wait(Deadline::in_ms(60'000));
        EXPECT_TRUE(end && end->ok()) << read_all(child.err().get(), 10'000).value_or("");
    }
    EXPECT_EQ(renewals(), 1);
    const std::string trace = folder.read("trace");
    EXPECT_TRUE(trace.contains("outcome=rotated"));
    // Both the tokens from before and the renewed ones are looked for. The check for
    // outcome=rotated shows that the trace did record the renewal.
    for (const providers::Login& login : {before, **providers::read_login(Account::brantel)})
        for (const Secret& token : {login.access_token, login.refresh_token})
            EXPECT_FALSE(trace.contains(token.reveal()));
}

TEST_F(LoginProcesses, DieWithoutKeepingItsLock) {
    people.misbehave("zelk.token", "held");
    {
        // The issuer holds its answer, so once the request is counted the child is in the middle
        // of its renewal when it is killed.
        Child first = ask();
        while (renewals() == 0) std::this_thread::yield();
        first.signal_group(SIGKILL);
        (void)first.wait();
    }
    people.release();
    Child next = ask();
    auto end = next.wait(Deadline::in_ms(60'000));
    ASSERT_TRUE(end);
    EXPECT_FALSE(folder.read("trace").contains("lock given up")) << "it waited for a dead process";
    // At worst the issuer has given the tokens to nobody.
    EXPECT_TRUE(end->ok() || read_all(next.err().get(), 10'000).value_or("").contains("zelk login"));
}

TEST_F(LoginProcesses, WaitForAnIssuerAsForAProvider) {
    const auto expire = [](std::string_view issuer = {}) {
        auto store = providers::LoginStore::lock(Account::brantel, providers::LoginStore::Open::existing);
        providers::Login login = **(*store)->read();
        // One second after the epoch, so long past.
        login.expires_at_ms = 1000;
        if (!issuer.empty()) login.issuer = issuer;
        EXPECT_TRUE((*store)->write(login));
    };
    expire();
    people.misbehave("zelk.token", "busy");
    // The child may fail here; what matters is that it ends within its patience of 1500 ms and
    // says that it tries again.
    Child asks = ask("1500");
    ASSERT_TRUE(asks.wait(Deadline::in_ms(60'000)));
    const std::string told = read_all(asks.err().get(), 10'000).value_or("");
    EXPECT_TRUE(told.contains("retrying in")) << told;

    // An editor's session begins all the same, and so does a tide's: the issuer was only out of reach.
    constexpr std::string_view kNowhere = "http://127.0.0.1:1";
    // The address goes into the stored login as well as into the environment below.
    expire(kNowhere);
    std::vector<std::string> environment = people.environment();
    environment.insert(environment.end(),
                       {"ZELK_HOME=" + folder.path() + "/state", "ZELK_TEST_RECOVERY_RETRY_BUDGET_MS=1",
                        "ZELK_TEST_OAUTH_ISSUER_URL=" + std::string(kNowhere)});
    (void)zelk.run({"tides", "add", "hello", "--every", "1h"}, environment);
    const RunResult tide = zelk.run({"tides", "run", "tide-1"}, environment);
    EXPECT_TRUE(tide.err.starts_with("zelk tides: Offline · stopped at try ")) << tide.err;
}

}  // namespace
}  // namespace zelk
