/*
 * Maps each TestSwitch to the environment variable that sets it, and reads that variable.
 * test_switch gives the value as text and leaves its meaning to the caller: input_loop::report,
 * for one, compares it with "1". test_switch_name gives just the name, for tests that set the
 * variable. The order of the enumerators matters: without ZELK_CHECKED, those from
 * end_at_durable_change on read as empty, whatever the environment holds. The death test of the
 * input loop therefore needs a build with ZELK_CHECKED.
 */
#include "base/test_switches.h"

#include "base/process/environment.h"
#include "base/text/enum_words.h"

namespace zelk {
namespace {

// The names can't be derived from the enumerators: restart_quiet_ms is
// ZELK_TEST_UPGRADE_IDLE_QUIET_MS. Renaming an enumerator thus changes nothing outside, while
// changing a text here breaks whoever sets that variable. Keep whole string literals in this
// table, since their final zero is what lets data() serve as a C string below.
constexpr auto kNames =
    enum_words<TestSwitch>({{TestSwitch::gateway_chat_url, "ZELK_TEST_GATEWAY_CHAT_URL"},
                            {TestSwitch::gateway_models_url, "ZELK_TEST_GATEWAY_MODELS_URL"},
                            {TestSwitch::gateway_credits_url, "ZELK_TEST_GATEWAY_CREDITS_URL"},
                            {TestSwitch::retry_budget_ms, "ZELK_TEST_RECOVERY_RETRY_BUDGET_MS"},
                            {TestSwitch::sign_in_issuer, "ZELK_TEST_OAUTH_ISSUER_URL"},
                            {TestSwitch::chatgpt_issuer, "ZELK_TEST_CHATGPT_ISSUER_URL"},
                            {TestSwitch::chatgpt_token_url, "ZELK_TEST_CHATGPT_TOKEN_URL"},
                            {TestSwitch::chatgpt_revoke_url, "ZELK_TEST_CHATGPT_REVOKE_URL"},
                            {TestSwitch::grok_issuer, "ZELK_TEST_GROK_ISSUER_URL"},
                            {TestSwitch::grok_token_url, "ZELK_TEST_GROK_TOKEN_URL"},
                            {TestSwitch::grok_userinfo_url, "ZELK_TEST_GROK_USERINFO_URL"},
                            {TestSwitch::grok_revoke_url, "ZELK_TEST_GROK_REVOKE_URL"},
                            {TestSwitch::google_auth_url, "ZELK_TEST_GOOGLE_AUTH_URL"},
                            {TestSwitch::google_token_url, "ZELK_TEST_GOOGLE_TOKEN_URL"},
                            {TestSwitch::google_revoke_url, "ZELK_TEST_GOOGLE_REVOKE_URL"},
                            {TestSwitch::google_client_id, "ZELK_TEST_GOOGLE_CLIENT_ID"},
                            {TestSwitch::google_client_secret, "ZELK_TEST_GOOGLE_CLIENT_SECRET"},
                            {TestSwitch::provider_accounts, "ZELK_TEST_PROVIDER_ACCOUNTS_URL"},
                            {TestSwitch::media_services, "ZELK_TEST_MEDIA_SERVICES_URL"},
                            {TestSwitch::slack_origin, "ZELK_TEST_SLACK_ORIGIN"},
                            {TestSwitch::mcp_idle_ms, "ZELK_TEST_MCP_IDLE_MS"},
                            {TestSwitch::mcp_owner_build, "ZELK_TEST_MCP_OWNER_BUILD"},
                            {TestSwitch::telegram_origin, "ZELK_TEST_TELEGRAM_ORIGIN"},
                            {TestSwitch::market_origin, "ZELK_TEST_MARKET_ORIGIN"},
                            {TestSwitch::chatgpt_origin, "ZELK_TEST_CHATGPT_ORIGIN"},
                            {TestSwitch::grok_origin, "ZELK_TEST_GROK_ORIGIN"},
                            {TestSwitch::usage_clock_file, "ZELK_TEST_USAGE_CLOCK_FILE"},
                            {TestSwitch::cache_warming_ttl_ms, "ZELK_TEST_CACHE_WARMING_TTL_MS"},
                            {TestSwitch::gemini_base_url, "ZELK_TEST_GEMINI_BASE_URL"},
                            {TestSwitch::codex_responses_url, "ZELK_TEST_OPENAI_CODEX_RESPONSES_URL"},
                            {TestSwitch::codex_models_url, "ZELK_TEST_OPENAI_CODEX_MODELS_URL"},
                            {TestSwitch::grok_responses_url, "ZELK_TEST_XAI_GROK_RESPONSES_URL"},
                            {TestSwitch::grok_models_url, "ZELK_TEST_XAI_GROK_MODELS_URL"},
                            {TestSwitch::grok_modalities_url, "ZELK_TEST_XAI_GROK_MODALITIES_URL"},
                            {TestSwitch::sandbox_api, "ZELK_TEST_BRANTEL_API_URL"},
                            {TestSwitch::release_origin, "ZELK_TEST_UPGRADE_BASE_URL"},
                            {TestSwitch::release_interval_ms, "ZELK_TEST_UPGRADE_CHECK_INTERVAL_MS"},
                            {TestSwitch::restart_quiet_ms, "ZELK_TEST_UPGRADE_IDLE_QUIET_MS"},
                            {TestSwitch::instances, "ZELK_TEST_INSTANCES"},
                            {TestSwitch::mcp_room_wait_ms, "ZELK_TEST_MCP_CALL_ROOM_WAIT_MS"},
                            {TestSwitch::terminal_patience_ms, "ZELK_TEST_TERMINAL_PATIENCE_MS"},
                            {TestSwitch::end_at_durable_change, "ZELK_TEST_FAIL_ON_DURABLE_MUTATION"},
                            {TestSwitch::show_lock_wait, "ZELK_TEST_AUTH_LOCK_CONTENTION"},
                            {TestSwitch::grep_release, "ZELK_TEST_GREP_RELEASE"},
                            {TestSwitch::end_at_blocked_loop, "ZELK_TEST_INPUT_LOOP_NETWORK_GUARD"}});

}  // namespace

// Answers in every build, also for the switches that test_switch holds back, so having a name
// doesn't mean that the value is looked at.
const char* test_switch_name(TestSwitch which) { return kNames[which].data(); }

std::string_view test_switch(TestSwitch which) {
#ifndef ZELK_CHECKED
    // Compares positions in the enum: terminal_patience_ms stands just before the limit and is
    // still read, while the four from end_at_durable_change to end_at_blocked_loop are not. A
    // switch added at the end is held back too; one that ordinary builds must read belongs above
    // the limit.
    if (which >= TestSwitch::end_at_durable_change) return {};
#endif
    return environment_variable(kNames[which].data());
}

}  // namespace zelk
