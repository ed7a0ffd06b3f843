#pragma once
#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "engine/conversation/choices.h"

namespace zelk::providers {

// What a person signs in to, once for all sessions.
enum class Account { brantel, codex, grok, google };
inline constexpr std::array kAccounts{Account::brantel, Account::codex, Account::grok, Account::google};

CredentialSource source_of(Account account);
std::optional<Account> account_of(CredentialSource source);  // nothing: a key, or the host's business

bool is_account_id(std::string_view text);  // 1 to 1024 visible characters

// Where an account's issuer is, and who we are there: the build's settings, or those of a test.
//
//   brantel  ZELK_TEST_OAUTH_ISSUER_URL, the rest by discovery; teams at ISSUER/v2/teams
//   codex    ZELK_TEST_CHATGPT_ISSUER_URL; alone: _TOKEN_URL, _REVOKE_URL
//   grok     ZELK_TEST_GROK_ISSUER_URL; alone: _TOKEN_URL, _USERINFO_URL, _REVOKE_URL
//   google   ZELK_TEST_GOOGLE_AUTH_URL, _TOKEN_URL, _REVOKE_URL, _CLIENT_ID and _CLIENT_SECRET
//
// Each is a plain http address of this machine, else InvalidE2EOAuthIssuer, …ChatGptEndpoint, …GrokEndpoint
// or …GoogleEndpoint. What isn't set apart lies at the test's issuer under the usual path, and the client id
// is "zelk-test" where the build has none. Google's ID token names the origin of its token address as issuer,
// and the scope to grant is "gemini-test", where the build has none.
struct Issuer {
    std::string issuer, authorize, token, user_info, revoke, client_id, scope;
    Secret client_secret;
    bool test{};
};
bool is_test_origin(std::string_view issuer);  // "http://127.0.0.1:PORT" and its like, without a path
// ClientIdMissing, GoogleClientNotConfigured: this build knows no such issuer.
Result<Issuer> issuer_of(Account account);

}  // namespace zelk::providers
