/*
 * Works out where and as whom each kind of account signs in. issuer_of picks the builder: two
 * accounts share subscription() and its constant rows, while google() and brantel() have their own
 * rules. Each starts from the build's constants and lets environment variables replace them for
 * tests; a test address that isn't on loopback is an error, not a reason to fall back. The
 * environment is read again at each call. source_of and account_of translate between accounts and
 * credential sources.
 */
#include "engine/providers/auth/account.h"

#include <algorithm>
#include <cstdlib>

#include "base/net/loopback_url.h"
#include "base/net/url.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "engine/config/environment.h"
#include "engine/config/service.h"

namespace zelk::providers {
namespace {

// An address that a test puts in place of the build's. Set but empty is as wrong as any other.
Result<std::optional<std::string>> test_address(TestSwitch which, std::string_view error) {
    const char* value = std::getenv(test_switch_name(which));
    // Unset is no error: the caller keeps the build's address.
    if (!value) return std::nullopt;
    if (!check_loopback_url(value)) return fail(error);
    return value;
}

std::string or_else(std::string_view text, std::string_view otherwise) {
    return std::string(text.empty() ? otherwise : text);
}

// One row per service. An empty path says that the service has no such endpoint.
struct Subscription {
    std::string_view issuer, client_id, error;
    TestSwitch issuer_switch, token_switch, user_info_switch, revoke_switch;
    std::string_view authorize_path, token_path, user_info_path, revoke_path, scope;
};
// clang-format off
constexpr Subscription kCodex{
    config::kCodexIssuer, config::kCodexClientId, "InvalidE2EChatGptEndpoint",
    TestSwitch::chatgpt_issuer, TestSwitch::chatgpt_token_url, {}, TestSwitch::chatgpt_revoke_url,
    "/oauth/authorize", "/oauth/token", "", "/oauth/revoke",
    "openid profile email offline_access api.connectors.read api.connectors.invoke"};
constexpr Subscription kGrok{
    config::kGrokIssuer, config::kGrokClientId, "InvalidE2EGrokEndpoint",
    TestSwitch::grok_issuer, TestSwitch::grok_token_url, TestSwitch::grok_userinfo_url, TestSwitch::grok_revoke_url,
    "/oauth2/authorize", "/oauth2/token", "/oauth2/userinfo", "/oauth2/revoke",
    "openid profile email offline_access grok-cli:access api:access"};
// clang-format on

Result<Issuer> subscription(const Subscription& row) {
    auto test = TRY(test_address(row.issuer_switch, row.error));
    // Trailing slashes go because the paths appended below begin with one.
    Issuer issuer{.issuer = without_slashes(test ? *test : std::string(row.issuer)),
                  .client_id = or_else(row.client_id, "zelk-test"),
                  .scope = std::string(row.scope),
                  .test = test.has_value()};
    // A switch for the single endpoint wins over the issuer with the path appended. One such
    // switch is enough to mark the whole issuer as a test.
    auto place = [&](std::string& address, TestSwitch which, std::string_view path) -> Result<void> {
        // Has to come before the switch is looked at: a row without this endpoint holds only a
        // placeholder there.
        if (path.empty()) return {};
        auto set = TRY(test_address(which, row.error));
        if (set) issuer.test = true;
        if (set)
            address = *set;
        else if (!issuer.issuer.empty())
            address = issuer.issuer + std::string(path);
        return {};
    };
    TRY(place(issuer.token, row.token_switch, row.token_path));
    TRY(place(issuer.user_info, row.user_info_switch, row.user_info_path));
    TRY(place(issuer.revoke, row.revoke_switch, row.revoke_path));
    // This address has no switch of its own and follows the issuer, a test one included.
    if (!issuer.issuer.empty()) issuer.authorize = issuer.issuer + std::string(row.authorize_path);
    // Looks at the row, since issuer.client_id has already been filled with "zelk-test" and is
    // never empty. It must also follow the place() calls, which can still set `test`.
    if (!issuer.test && (row.issuer.empty() || row.client_id.empty())) return fail("ClientIdMissing");
    return issuer;
}

// The token address decides whether this is a test: only with it are the client id and secret
// taken from the environment. The other two addresses can be replaced on their own.
Result<Issuer> google() {
    constexpr std::string_view kError = "InvalidE2EGoogleEndpoint";
    auto authorize = TRY(test_address(TestSwitch::google_auth_url, kError));
    auto token = TRY(test_address(TestSwitch::google_token_url, kError));
    auto revoke = TRY(test_address(TestSwitch::google_revoke_url, kError));
    Issuer issuer{.issuer = std::string(config::kGoogleIssuer),
                  .authorize = std::string(config::kGoogleIssuer) + "/o/oauth2/v2/auth",
                  .token = std::string(config::kGoogleTokenOrigin) + "/token",
                  .revoke = std::string(config::kGoogleTokenOrigin) + "/revoke",
                  .client_id = std::string(config::kGoogleClientId),
                  .scope = "openid email profile " + or_else(config::kGoogleScope, "gemini-test"),
                  .client_secret = Secret(config::kGoogleClientSecret),
                  .test = token.has_value()};
    if (authorize) issuer.authorize = *authorize;
    if (revoke) issuer.revoke = *revoke;
    if (token) {
        issuer.token = *token;
        // With no issuer in the build, the host and port of the token address stand in for it.
        if (issuer.issuer.empty())
            if (auto url = Url::parse(*token)) issuer.issuer = "http://" + url->authority();
        if (auto id = config::environment_text(test_switch_name(TestSwitch::google_client_id)))
            issuer.client_id = *id;
        // Replaced even where the variable is unset, so the build's secret isn't paired with a
        // test's token address. The empty secret is then refused below, whereas a missing id
        // leaves the build's in place.
        issuer.client_secret =
            Secret(config::environment_text(test_switch_name(TestSwitch::google_client_secret)).value_or(""));
    }
    if (issuer.client_id.empty() || issuer.client_secret.empty() || issuer.issuer.empty())
        return fail("GoogleClientNotConfigured");
    return issuer;
}

Result<Issuer> brantel() {
    const char* test = std::getenv(test_switch_name(TestSwitch::sign_in_issuer));
    Issuer issuer{.issuer = test ? without_slashes(test) : std::string(config::kSignInIssuer),
                  .client_id = or_else(config::kSignInClientId, test ? "zelk-test" : ""),
                  .scope = "openid offline_access",
                  .test = test != nullptr};
    // Checked after the slashes are cut, so a trailing one is allowed but a path is not.
    if (test && !is_test_origin(issuer.issuer)) return fail("InvalidE2EOAuthIssuer");
    const char* id = std::getenv("ZELK_OAUTH_CLIENT_ID");  // as it is, with the blanks around it
    // Holds with or without a test issuer, and comes before the check below, so it can supply an
    // id that the build lacks. A blank value is ignored.
    if (id && !trim(id).empty()) issuer.client_id = id;
    if (issuer.issuer.empty() || issuer.client_id.empty()) return fail("ClientIdMissing");
    return issuer;
}

}  // namespace

CredentialSource source_of(Account account) {
    switch (account) {
        case Account::codex: return CredentialSource::chatgpt_subscription;
        case Account::grok: return CredentialSource::grok_subscription;
        case Account::google: return CredentialSource::google_subscription;
        case Account::brantel: break;
    }
    return CredentialSource::zelk_login;
}

// Searches kAccounts through source_of, so the two directions can't disagree. A source that
// belongs to no account gives nothing.
std::optional<Account> account_of(CredentialSource source) {
    const auto* found = std::ranges::find(kAccounts, source, source_of);
    return found == kAccounts.end() ? std::nullopt : std::optional(*found);
}

Result<Issuer> issuer_of(Account account) {
    switch (account) {
        case Account::codex: return subscription(kCodex);
        case Account::grok: return subscription(kGrok);
        case Account::google: return google();
        case Account::brantel: break;
    }
    return brantel();
}

bool is_account_id(std::string_view text) {
    // Visible ASCII only, from 1 to 1024 characters: blanks, line breaks and other control
    // characters are refused, so an accepted id can't split a header line.
    return !text.empty() && text.size() <= 1024 &&
           std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '~'; });
}

// The search starts behind "://", or the scheme's own slashes would count. Even a lone trailing
// slash is refused, which is why callers cut it first.
bool is_test_origin(std::string_view issuer) {
    return check_loopback_url(issuer) &&
           issuer.find_first_of("/?#", issuer.find("://") + 3) == std::string_view::npos;
}

}  // namespace zelk::providers
