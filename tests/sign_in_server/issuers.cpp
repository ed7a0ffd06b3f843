/*
 * Holds one table of sign-in services for tests, each row with its paths and, for some, the
 * environment variables that go with them. A row's root sets it apart from the others, so "/token"
 * can serve zelk, google and mcp alike. The variable lists spell paths out in full and must change
 * with the row: codex has the root "/chatgpt" and the token path "/oauth/token", and its list says
 * "/chatgpt/oauth/token".
 */
#include "tests/sign_in_server/issuers.h"

namespace zelk::test {
namespace {

// In these lists = is followed by a path or by nothing, and : by a value that is no path.
constexpr std::string_view kMaker[] = {"ZELK_TEST_OAUTH_ISSUER_URL=", "ZELK_OAUTH_CLIENT_ID:zelk-terminal",
                                       "ZELK_GATEWAY_BASE_URL="};
constexpr std::string_view kChatGpt[] = {"ZELK_TEST_CHATGPT_ISSUER_URL=/chatgpt",
                                         "ZELK_TEST_CHATGPT_TOKEN_URL=/chatgpt/oauth/token",
                                         "ZELK_TEST_CHATGPT_REVOKE_URL=/chatgpt/oauth/revoke",
                                         "ZELK_TEST_OPENAI_CODEX_RESPONSES_URL=/backend-api/codex/responses",
                                         "ZELK_TEST_OPENAI_CODEX_MODELS_URL=/backend-api/codex/models",
                                         "ZELK_TEST_CHATGPT_ORIGIN="};
// The paths with /v1 have no counterpart in the grok row, which names only those for signing in.
constexpr std::string_view kGrok[] = {"ZELK_TEST_GROK_ISSUER_URL=/grok",
                                      "ZELK_TEST_GROK_TOKEN_URL=/grok/oauth2/token",
                                      "ZELK_TEST_GROK_USERINFO_URL=/grok/oauth2/userinfo",
                                      "ZELK_TEST_GROK_REVOKE_URL=/grok/oauth2/revoke",
                                      "ZELK_TEST_XAI_GROK_RESPONSES_URL=/grok/v1/responses",
                                      "ZELK_TEST_XAI_GROK_MODELS_URL=/grok/v1/models",
                                      "ZELK_TEST_XAI_GROK_MODALITIES_URL=/grok/v1/language-models",
                                      "ZELK_TEST_GROK_ORIGIN=/v1"};
constexpr std::string_view kGoogle[] = {
    "ZELK_TEST_GOOGLE_AUTH_URL=/google/o/oauth2/v2/auth", "ZELK_TEST_GOOGLE_TOKEN_URL=/google/token",
    "ZELK_TEST_GOOGLE_REVOKE_URL=/google/revoke",         "ZELK_TEST_GOOGLE_CLIENT_ID:zelk-desktop",
    "ZELK_TEST_GOOGLE_CLIENT_SECRET:hush-hush",           "ZELK_TEST_GEMINI_BASE_URL="};

// Only the openrouter row carries this list; mcp, mimo, kimi and github have none.
constexpr std::string_view kProviders[] = {"ZELK_TEST_PROVIDER_ACCOUNTS_URL="};

// Fields must be named in the order in which Issuer declares them, and one left out keeps its
// default. So device is set just for zelk, kimi and github, and mimo, which gives a sealed_key,
// names no token path.
constexpr Issuer kIssuers[] = {
    {.name = "zelk",
     .page = "/device",
     .device = "/device/code",
     .token = "/token",
     .revocation = "/revoke",
     .teams = "/v2/teams",
     .discovery = true,
     .access = Issuer::Access::with_owner,
     .environment = kMaker},
    {.name = "codex",
     .root = "/chatgpt",
     .page = "/oauth/authorize",
     .token = "/oauth/token",
     .revocation = "/oauth/revoke",
     .json_refresh = true,
     .access = Issuer::Access::with_account,
     .environment = kChatGpt},
    {.name = "grok",
     .root = "/grok",
     .page = "/oauth2/authorize",
     .token = "/oauth2/token",
     .user_info = "/oauth2/userinfo",
     .revocation = "/oauth2/revoke",
     .access = Issuer::Access::with_team,
     .environment = kGrok},
    {.name = "google",
     .root = "/google",
     .page = "/o/oauth2/v2/auth",
     .token = "/token",
     .revocation = "/revoke",
     .proofs = true,
     .id_tokens = true,
     .environment = kGoogle},
    {.name = "mcp",  // for whoever registers
     .root = "/mcp-people",
     .page = "/authorize",
     .token = "/token",
     .revocation = "/revoke",
     .registration = "/register",
     .discovery = true},
    {.name = "openrouter",
     .root = "/openrouter",
     .page = "/auth",
     .token = "/api/v1/auth/keys",
     .gives = Issuer::Gives::key,
     .environment = kProviders},
    {.name = "mimo", .root = "/mimo", .page = "/authorize", .gives = Issuer::Gives::sealed_key},
    {.name = "kimi",
     .root = "/kimi",
     .page = "/activate",
     .device = "/api/oauth/device_authorization",
     .token = "/api/oauth/token"},
    {.name = "github",
     .root = "/github",
     .page = "/login/device",
     .device = "/login/device/code",
     .token = "/login/oauth/access_token"},
};

}  // namespace

// The table is constant and lives as long as the program, so callers may keep the span.
std::span<const Issuer> issuers() { return kIssuers; }

}  // namespace zelk::test
