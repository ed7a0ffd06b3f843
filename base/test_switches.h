#pragma once
#include <string_view>

namespace zelk {

// Every environment variable by which a test steers the program. What ends or delays a process is looked at
// only in builds with checks, which nobody ships.
enum class TestSwitch {
    gateway_chat_url,
    gateway_models_url,
    gateway_credits_url,
    retry_budget_ms,  // how long a run without a person waits for its model
    // Where accounts are in place of the build's issuers
    sign_in_issuer,
    chatgpt_issuer,
    chatgpt_token_url,
    chatgpt_revoke_url,
    grok_issuer,
    grok_token_url,
    grok_userinfo_url,
    grok_revoke_url,
    google_auth_url,
    google_token_url,
    google_revoke_url,
    google_client_id,
    google_client_secret,
    provider_accounts,  // below this address are OpenRouter, Kimi, GitHub and MiMo
    media_services,     // below this address are OpenAI, xAI, OpenRouter and Wikimedia Commons
    slack_origin,
    mcp_idle_ms,      // after which an MCP server that nobody uses is stopped
    mcp_owner_build,  // in place of this build's name: engines with the same one share their servers
    telegram_origin,
    market_origin,   // below this address are the catalogues of extensions
    chatgpt_origin,  // where plans tell what is used of them
    grok_origin,
    usage_clock_file,  // holds the time, in milliseconds, at which usage is told
    cache_warming_ttl_ms,
    // Where the models of an account are
    gemini_base_url,
    codex_responses_url,
    codex_models_url,
    grok_responses_url,
    grok_models_url,
    grok_modalities_url,
    sandbox_api,     // where the maker's hosted sandboxes are
    release_origin,  // where new versions lie; never whose signature counts
    release_interval_ms,
    restart_quiet_ms,      // how long nothing may go on before a session starts again as a new version
    instances,             // how many agents a session begins with, where no flag says so
    mcp_room_wait_ms,      // how long a command's call waits while too many others run
    terminal_patience_ms,  // the least time that a terminal has for its answers

    // With checks only
    end_at_durable_change,  // 1: with status 86, before the first one
    show_lock_wait,         // 1: a file tells that somebody waits for the sign-in's lock
    grep_release,           // grep_files ends when the file of this name is there
    end_at_blocked_loop     // 1: whatever holds up the terminal's loop ends the process
};
std::string_view test_switch(TestSwitch which);  // empty: not set
const char* test_switch_name(TestSwitch which);  // for who has to know whether it is set at all

}  // namespace zelk
