/*
 * Tests which credential the resolver picks for each kind of provider, and the texts, summary and
 * login comparison that go with it. The fixture points ZELK_HOME at a temporary folder, so tests
 * write key and login files there, set variables or settings, and compare the short string that
 * resolve gives. The number in that string is the source's value in CredentialSource. Most tests
 * build up state step by step, so the order of their lines matters: an expectation holds for all
 * that was written before it.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/sync/deadline.h"
#include "engine/config/active_settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/probe.h"
#include "engine/providers/provider.h"
#include "tests/temp_folder.h"

namespace zelk::providers {
namespace {

class Credentials : public testing::Test {
protected:
    // "SOURCE TOKEN", the error's name, or "none".
    std::string resolve(const ProviderRef& provider = {}, std::optional<CredentialSource> pinned = {},
                        const Secret* rejected = nullptr) {
        // A refused token turns the call into a forced one, as after a request that was turned
        // down.
        auto policy = rejected ? RefreshPolicy::force : RefreshPolicy::if_needed;
        auto found =
            resolve_provider_credential(provider, settings, pinned, policy, rejected, Cancel::never());
        if (!found) return std::string(found.error().name);
        if (!*found) return "none";
        return std::to_string(static_cast<int>((*found)->source)) + " " +
               std::string((*found)->token.reveal());
    }
    // Writes a saved login over the one before. `team` is pasted in as raw JSON, so a test can
    // give a malformed team.
    void login(int64_t expires_at, const std::string& team = R"("team_id":"t1")") {
        state_.write("auth.json",
                     R"({"version":1,"issuer":"http://127.0.0.1:9","client_id":"c","access_token":"login",)"
                     R"("refresh_token":"r","expires_at_ms":)" +
                         std::to_string(expires_at) + R"(,"scope":"s","token_type":"Bearer",)" + team +
                         "}\n");
    }

    // Whether the provider can be selected under the settings as they are now.
    bool selects(const ProviderRef& provider) {
        return select_provider(provider, std::make_shared<config::ActiveSettings>(
                                             config::LoadedSettings{.settings = settings}, "/w")) != nullptr;
    }

    config::Settings settings;
    test::TempFolder folder_;
    test::TempFolder state_;
    // Needs state_ to be declared above it, as members are initialized in that order.
    test::TempEnvironment home_{"ZELK_HOME", state_.path().c_str()};
    // These variables are cleared so that keys in the environment of whoever runs the tests can't
    // decide a result.
    test::TempEnvironment mode_{"ZELK_AUTH_MODE", nullptr};
    test::TempEnvironment oidc_{"BRANTEL_OIDC_TOKEN", nullptr};
    test::TempEnvironment key_{"SORVANE_API_KEY", nullptr};
    test::TempEnvironment gemini_{"GEMINI_API_KEY", nullptr};
    test::TempEnvironment gateway_{"ZELK_GATEWAY_BASE_URL", "http://127.0.0.1:9"};
};

TEST_F(Credentials, TheGatewaysSourcesHaveAnOrder) {
    using enum CredentialSource;
    // Time stands still until the test advances it, which makes the expiry below exact.
    TestClock clock(1'000'000'000);
    EXPECT_EQ(resolve(), "none");
    state_.write("api-key", "pasted\r\n");
    EXPECT_EQ(resolve(), "3 pasted");
    login(wall_ms() + 61'000);
    EXPECT_EQ(resolve(), "2 login");
    // 59,000 of the 61,000 ms are left.
    clock.advance(2000);
    EXPECT_EQ(resolve(), "2 login") << "its issuer is away, and it lasts a little longer";
    // 62,000 ms have gone by in all, so the login expired 1,000 ms ago and the pasted key takes
    // its place.
    clock.advance(60'000);
    EXPECT_EQ(resolve(), "3 pasted");
    // The space makes this no team name. Unpinned, the search notes the error and goes on to the
    // key; pinned, the error comes out.
    login(wall_ms() + 3'600'000, R"("team_id":"a team")");
    EXPECT_EQ(resolve(), "3 pasted");
    EXPECT_EQ(resolve({}, zelk_login), "LoginWithoutTeam") << "who has signed in isn't told to sign in";
    state_.write("auth.json", "{}");
    EXPECT_EQ(resolve(), "3 pasted") << "a damaged login hides no key";
    EXPECT_EQ(resolve({}, zelk_login), "CredentialStorageUnavailable");

    login(wall_ms() + 3'600'000);
    // White space around a key is cut off, and a variable with nothing else counts as unset. So
    // the token variable, though first in order, is passed over.
    test::TempEnvironment key("SORVANE_API_KEY", " key\n"), oidc("BRANTEL_OIDC_TOKEN", " \t");
    EXPECT_EQ(resolve(), "1 key");
    EXPECT_EQ(resolve({}, zelk_login), "2 login");
    EXPECT_EQ(resolve({}, google_subscription), "1 key") << "not the gateway's";
    settings.credential_source = stored_key;
    EXPECT_EQ(resolve(), "3 pasted");
    // A pinned source beats the one in the settings.
    EXPECT_EQ(resolve({}, sorvane_api_key), "1 key");
    Secret refused("key");
    EXPECT_EQ(resolve({}, sorvane_api_key, &refused), "none") << "nothing newer";
    // The host's mode wins over stored_key, which is still chosen, and carries no token.
    test::TempEnvironment host("ZELK_AUTH_MODE", "host-managed");
    EXPECT_EQ(resolve(), "8 ");
}

TEST_F(Credentials, KeysThatOthersCouldReadAreNotUsed) {
    test::TempEnvironment key("SORVANE_API_KEY", "key");
    settings.gateway_endpoint = config::GatewayEndpoint{"http://127.0.0.1:1", "local.key", {}};
    // SORVANE_API_KEY is set, and yet the missing file is an error.
    EXPECT_EQ(resolve(), "GatewayEndpointKeyFileMissing") << "no other key goes to that address";
    std::string file = state_.write("local.key", " secret \n");
    EXPECT_EQ(resolve(), "1 secret");
    // A second hard link gives the key file another name in the folder, which is enough to refuse
    // it. It is removed again before the next check, so each error has a single cause.
    ASSERT_EQ(::link(file.c_str(), (state_ / "other").c_str()), 0);
    EXPECT_EQ(resolve(), "GatewayEndpointKeyFileLinked");
    ::unlink((state_ / "other").c_str());
    ::chmod(file.c_str(), 0640);
    EXPECT_EQ(resolve(), "GatewayEndpointKeyFileInsecure");
    ::unlink(file.c_str());
    ASSERT_EQ(::symlink("/dev/null", file.c_str()), 0);
    EXPECT_EQ(resolve(), "GatewayEndpointKeyFileNotRegular");
    ::unlink(file.c_str());
    state_.write("local.key", "two words");
    EXPECT_EQ(resolve(), "GatewayEndpointKeyFileMalformed");
    // The endpoint's own error is told before its key file is read, which is still malformed here.
    settings.gateway_endpoint->error = "GatewayEndpointInvalid";
    EXPECT_EQ(resolve(), "GatewayEndpointInvalid");

    // The gateway's endpoint and its error stay set and have no bearing on Google.
    ProviderRef google{.kind = ProviderKind::google};
    EXPECT_EQ(resolve(google), "none");
    file = state_.write("gemini-api-key", " g \n");
    EXPECT_EQ(resolve(google), "6 g");
    ::chmod(file.c_str(), 0644);
    EXPECT_EQ(resolve(google), "StoredKeyInsecure");
    // The newline is inside the value, so trimming leaves it. The key file is still readable by
    // others, but its error doesn't show, because the variable is tried first.
    test::TempEnvironment two_lines("GEMINI_API_KEY", "a\nb");
    EXPECT_EQ(resolve(google), "InvalidApiKey") << "no request could carry it";
}

TEST_F(Credentials, ConnectionsAuthenticateAsTheyAreDeclaredNow) {
    config::Connection local{.id = "local", .base_url = "http://127.0.0.1:1"};
    local.auth = config::Connection::Auth::bearer;
    local.token_variable = "ZELK_TEST_TOKEN";
    settings.connections = {local};
    ProviderRef ref{.kind = ProviderKind::connection, .connection = "local"};
    EXPECT_EQ(resolve(ref), "MissingConfiguredProviderCredential");
    test::TempEnvironment token("ZELK_TEST_TOKEN", " key\n");
    EXPECT_EQ(resolve(ref), "9 key");
    EXPECT_TRUE(selects(ref));

    // Binding ties the reference to the connection as declared at this moment; the unbound one
    // above accepted any declaration with its id. A changed address then breaks the tie.
    ref = *config::bind_provider(ref, settings.connections);
    settings.connections[0].base_url = "http://127.0.0.1:1/other";
    EXPECT_EQ(resolve(ref), "ConfiguredProviderChanged");
    EXPECT_FALSE(selects(ref));
    settings.connections.clear();
    EXPECT_EQ(resolve(ref), "ConfiguredProviderRemoved");
    EXPECT_TRUE(selects({.kind = ProviderKind::codex}));  // needs no declaration
}

TEST_F(Credentials, SayWhichOneFailed) {
    // A pasted key isn't in the file that declares its connection.
    settings.connections = {
        {.id = "one", .auth = config::Connection::Auth::command, .command = {"zelk", "provider-key", "one"}},
        {.id = "two", .auth = config::Connection::Auth::bearer}};
    // The kind of repair follows from how the connection gets its key: one through zelk's own
    // command, the other through a variable.
    for (const auto& [id, repair] : {std::pair("one", "Save another key for one through /login"),
                                     {"two", "Check the connection's auth in "}}) {
        const std::string text = refused_credential_text(
            CredentialSource::configured, {.kind = ProviderKind::connection, .connection = id}, settings);
        EXPECT_TRUE(text.contains(repair)) << text;
    }

    using enum CredentialSource;
    struct Case {
        ProviderKind provider;
        std::optional<CredentialSource> chosen;
        std::string_view error, said;
    };
    // The Grok case has a chosen source that isn't Grok's, and the text must still name the Grok
    // subscription.
    for (const Case& c :
         {Case{ProviderKind::gateway, {}, "CredentialStorageUnavailable", "zelk login: Saved credential"},
          Case{ProviderKind::grok, stored_key, "CredentialAuthorityChanged", "Grok subscription account or"},
          Case{ProviderKind::google, gemini_api_key, "CredentialStorageUnavailable", "Gemini API key: Saved"},
          Case{ProviderKind::gateway, stored_key, "StoredKeyInsecure", "The selected stored API key could"}})
        EXPECT_TRUE(
            failed_credential_text({.kind = c.provider}, settings, c.chosen, c.error).starts_with(c.said))
            << c.said;
}

TEST_F(Credentials, AreListedWithoutBeingUsed) {
    using enum CredentialSource;
    test::TempEnvironment key("SORVANE_API_KEY", "key");
    // Expired long ago, but the summary below still lists it as stored.
    login(0);
    ::chmod(state_.write("google-auth.json", "{}").c_str(), 0640);
    // An empty key file counts as absent, while the Google login that the group can read is
    // unusable.
    state_.write("api-key", "\n");
    CredentialSummary found = summarize_credentials(settings);
    auto at = [&](CredentialSource source) { return found[static_cast<size_t>(source)]; };
    EXPECT_EQ(at(sorvane_api_key), Presence::stored);
    EXPECT_EQ(at(zelk_login), Presence::stored);
    EXPECT_EQ(at(google_subscription), Presence::unusable);
    EXPECT_EQ(at(stored_key), Presence::absent);
    EXPECT_EQ(at(gemini_api_key), Presence::absent);

    // Another token of the same team is a renewal; another team makes it another login, whatever
    // the token.
    ResolvedCredential now{.source = zelk_login, .token = Secret("a"), .team_id = "t"}, next = now;
    EXPECT_EQ(compare_login(now, next), SameLogin::same);
    next.token = Secret("b");
    EXPECT_EQ(compare_login(now, next), SameLogin::new_token);
    next.team_id = "other";
    EXPECT_EQ(compare_login(now, next), SameLogin::other);
}

}  // namespace
}  // namespace zelk::providers
