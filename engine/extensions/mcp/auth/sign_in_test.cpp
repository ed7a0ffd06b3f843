/*
 * Drives sign-ins against a test sign-in server and a test MCP server that asks it whether a token
 * is good. The McpSignIn tests take a Launch from the one configured server, start a SignIn, let
 * test::browse play the person at the browser, and then look at the saved login, at Servers or at
 * the reason of a failure. The address to browse is there only from `waiting` on, so that stage is
 * awaited first.
 */
#include "engine/extensions/mcp/auth/sign_in.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>

#include "base/files/file.h"
#include "base/files/home.h"
#include "engine/extensions/mcp/auth/challenge.h"
#include "engine/extensions/mcp/auth/sign_out.h"
#include "engine/extensions/mcp/runtime/servers.h"
#include "tests/mcp_server/mcp_server.h"
#include "tests/sign_in_server/signed_in_home.h"

namespace zelk::extensions::mcp {
namespace {

using Stage = SignIn::State::Stage;

struct McpSignIn : ::testing::Test {
    McpSignIn() {
        http->server.options_.issuer = home.server.url() + "/mcp-people";
        http->server.options_.lets_in = [this](std::string_view token) { return home.people.accepts(token); };
    }
    // Returns at the first state at or past the wanted stage. `failed` is the last stage, so a
    // failure ends each wait too, and callers compare the stage or read `why`. state() resets the
    // descriptor before the poll, so a change that comes in between still wakes it.
    SignIn::State wait(SignIn& sign_in, Stage stage) {
        for (;;) {
            SignIn::State state = sign_in.state();
            if (state.stage >= stage) return state;
            EXPECT_TRUE(wait_for_fd(sign_in.fd(), POLLIN, Deadline::in_ms(60'000), Cancel::never()));
        }
    }
    std::vector<ServerEntry> entries() {
        ServerConfig config{.name = "docs", .transport = Transport::http, .url = http->url()};
        return resolve_servers({config}, "/");
    }
    Servers::Tools tools(Servers& servers) {
        return servers.tools("docs", Deadline::in_ms(60'000), Cancel::never()).value();
    }

    // Declared before the MCP server and so destroyed after it: the server's lets_in callback
    // reads `home` for as long as it runs.
    test::SignedInHome home;
    std::unique_ptr<test::McpHttpServer> http = test::McpHttpServer::start({});
};

// Servers starts before there is a login and is kept through the test, so renewal and sign-out are
// seen by the same running object.
TEST_F(McpSignIn, ALoginIsMadeRenewedAndRevoked) {
    auto servers = Servers::start(entries(), {}).value();
    EXPECT_TRUE(tools(*servers).needs_sign_in);

    const Launch launch = entries().front().launch;
    const SignInKey key = sign_in_key(launch);
    auto sign_in = SignIn::start(launch).value();
    const SignIn::State waiting = wait(*sign_in, Stage::waiting);
    ASSERT_EQ(waiting.stage, Stage::waiting) << waiting.why;
    EXPECT_EQ(test::browse(waiting.address).status, 200);
    const SignIn::State done = wait(*sign_in, Stage::signed_in);
    ASSERT_EQ(done.stage, Stage::signed_in) << done.why;
    EXPECT_EQ(done.unsaved, "");

    EXPECT_NE(tools(*servers).list, nullptr) << "who runs already takes the login that is there now";
    const Secret first = load_sign_in(key).value()->access;
    // The access token is refused from here on, so the call below can only succeed by renewing the
    // login; the changed token in the store shows that the renewal was saved as well.
    home.people.end_access();
    EXPECT_EQ(servers->call("docs", "calls", "{}", {}, Cancel::never()).kind, CallOutcome::Kind::result);
    const Secret second = load_sign_in(key).value()->access;
    EXPECT_FALSE(first == second);

    EXPECT_EQ(sign_out(key, Cancel::never()).value(), SignedOut::revoked);
    EXPECT_FALSE(home.people.accepts(second.reveal()));
    EXPECT_EQ(sign_out(key, Cancel::never()).value(), SignedOut::was_not_signed_in);
    EXPECT_EQ(servers->call("docs", "calls", "{}", {}, Cancel::never()).why, CallOutcome::Why::needs_sign_in);
}

// A failed save mustn't cost the person a working login: calls go on with the renewed token while
// the file keeps the old one, and status.unsaved says why until a later save succeeds.
TEST_F(McpSignIn, ARenewedLoginThatCannotBeSavedIsStillUsed) {
    const Launch launch = entries().front().launch;
    auto sign_in = SignIn::start(launch).value();
    test::browse(wait(*sign_in, Stage::waiting).address);
    ASSERT_EQ(wait(*sign_in, Stage::signed_in).stage, Stage::signed_in);
    auto servers = Servers::start(entries(), {}).value();
    const Secret first = load_sign_in(sign_in_key(launch)).value()->access;
    const std::string lock = state_path("mcp-credentials/credentials-v3.lock");
    ASSERT_EQ(::chmod(lock.c_str(), 0644), 0);  // nobody takes that
    // Twice, because the second renewal has to work after one that was never saved.
    for (int i = 0; i < 2; ++i) {
        home.people.end_access();
        EXPECT_EQ(servers->call("docs", "calls", "{}", {}, Cancel::never()).kind, CallOutcome::Kind::result);
    }
    EXPECT_TRUE(load_sign_in(sign_in_key(launch)).value()->access == first);
    EXPECT_TRUE(servers->states()->at(0).status.unsaved.contains("credentials-v3.json couldn't be written"));
    ::chmod(lock.c_str(), 0600);
    home.people.end_access();
    EXPECT_EQ(servers->call("docs", "calls", "{}", {}, Cancel::never()).kind, CallOutcome::Kind::result);
    EXPECT_EQ(servers->states()->at(0).status.unsaved, "");
    EXPECT_FALSE(load_sign_in(sign_in_key(launch)).value()->access == first);
}

TEST_F(McpSignIn, WhyThereIsNoLoginIsKnownLater) {
    const Launch launch = entries().front().launch;
    auto sign_in = SignIn::start(launch).value();
    test::browse(wait(*sign_in, Stage::waiting).address);
    ASSERT_EQ(wait(*sign_in, Stage::signed_in).stage, Stage::signed_in);
    forget_refused_sign_in(sign_in_key(launch));
    const Servers::Tools refused = tools(*Servers::start(entries(), {}).value());
    EXPECT_TRUE(refused.needs_sign_in);
    EXPECT_TRUE(refused.why.starts_with("docs refused the saved login on ")) << refused.why;

    const Folder store = Folder::open(state_path("mcp-credentials")).value();
    // An unreadable store isn't a missing login: the reason names the file, and needs_sign_in
    // stays false.
    ASSERT_TRUE(replace_file(store, "credentials-v3.json", R"({"version":3})"));
    const Servers::Tools damaged = tools(*Servers::start(entries(), {}).value());
    EXPECT_FALSE(damaged.needs_sign_in);
    EXPECT_TRUE(
        damaged.why.ends_with("credentials-v3.json couldn't be read: a newer zelk saved it, or it's damaged"))
        << damaged.why;
}

TEST_F(McpSignIn, AnAddressFromAnotherMachineCounts) {
    auto sign_in = SignIn::start(entries().front().launch).value();
    const SignIn::State waiting = wait(*sign_in, Stage::waiting);
    // Its state doesn't belong to this sign-in, so it must be passed over, neither completing the
    // sign-in nor failing it.
    sign_in->paste("http://127.0.0.1:1/callback?state=somebody&code=x");
    const test::Visit visit = test::browse(waiting.address, "alex", false);
    sign_in->paste(" " + visit.address + " \n");
    EXPECT_EQ(wait(*sign_in, Stage::signed_in).stage, Stage::signed_in);
}

TEST_F(McpSignIn, SaysWhyItFailed) {
    auto refused = SignIn::start(entries().front().launch).value();
    test::browse(wait(*refused, Stage::waiting).address, "nobody");
    // Waiting for signed_in returns here at `failed`, which comes after it in the enum.
    EXPECT_EQ(wait(*refused, Stage::signed_in).why, "the sign-in page returned an error (access_denied)");

    home.people.misbehave("mcp.token", "busy");
    auto busy = SignIn::start(entries().front().launch).value();
    test::browse(wait(*busy, Stage::waiting).address);
    EXPECT_EQ(wait(*busy, Stage::signed_in).why, "it didn't accept the sign-in (temporarily_unavailable)");

    // Registration and the check of the issuer come before there is an address to open, so waiting
    // for `waiting` is enough to see these failures.
    home.people.misbehave("mcp.registration", "busy");
    EXPECT_EQ(wait(*SignIn::start(entries().front().launch).value(), Stage::waiting).why,
              "it didn't register zelk as a client; set oauth.client_id for it in mcp.json");

    http->server.options_.issuer = "http://example.com";
    EXPECT_EQ(wait(*SignIn::start(entries().front().launch).value(), Stage::waiting).why,
              "its sign-in server uses plain HTTP, not HTTPS");
}

// The quoted comma in Basic's realm must not split the header, the Digest error must not replace
// Bearer's, and escaped quotes are undone on reading, then escaped again in the sentence for the
// person.
TEST(McpChallenge, OnlyTheFirstBearerCounts) {
    const BearerChallenge read = read_challenge(
        R"(Basic realm="a, b", Bearer error="invalid_token", scope=read, error_description="It \"ended\"", Digest error=x)");
    EXPECT_EQ(read.error, "invalid_token");
    EXPECT_EQ(read.scope, "read");
    EXPECT_EQ(read.description, "It \"ended\"");
    EXPECT_EQ(describe_refused_login("docs", read),
              R"(docs refused the saved login (invalid_token: "It \"ended\""))");
}

}  // namespace
}  // namespace zelk::extensions::mcp
