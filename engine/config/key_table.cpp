#include "engine/config/key_table.h"

#include <algorithm>

#include "engine/config/words.h"

namespace zelk::config {

namespace {

constexpr Switch kExperimental[]{
    {"hooks", "Run hooks from hook files; zelk runs only hooks you trust"},
    {"monitor", "Offer the monitor tool: the agent starts a command and its output arrives as messages"},
    {"sandbox_execution",
     "Run shell commands in a Brantel Sandbox as rules in ~/.zelk/sandbox/config.json say"},
    {"workspace_capture",
     "Record the repository's state at each turn's start and end in the session, for evals"}};
constexpr Switch kSound[]{{"attention_required", "Play a sound when zelk needs your attention"},
                          {"max", "Play extra interaction sounds when sound is on"},
                          {"turn_end", "Play a sound when a turn finishes"}};
constexpr Switch kStatusLine[]{{"context", "Show context usage in the footer"},
                               {"session", "Show the session title in the footer"},
                               {"workspace", "Show the workspace path and Git branch in the footer"}};
constexpr Switch kPromptHistory[]{{"enabled", "Save prompts and slash commands for input history"}};
constexpr std::string_view kCredentialSources[]{
    "brantel_oidc_token",   "sorvane_api_key",   "zelk_login",     "stored_key",
    "chatgpt_subscription", "grok_subscription", "gemini_api_key", "google_subscription"};
constexpr std::string_view kFirstToolChoices[]{"auto", "none"};
constexpr std::string_view kPermissionModes[]{"ask", "auto", "full-access", "yolo"};
constexpr std::string_view kPlacements[]{"always", "on_demand", "direct", "toolbox"};
constexpr std::string_view kChannels[]{"stable", "dev"};
constexpr ObjectProperty kGatewayEndpoint[]{
    {"base_url", "Loopback gateway address",
     R"(^http://(127\.0\.0\.1|\[::1\]):(6553[0-5]|655[0-2][0-9]|65[0-4][0-9]{2}|6[0-4][0-9]{3}|[1-5][0-9]{4}|[1-9][0-9]{0,3})/?$)",
     23},
    {"key_file", "Key filename in zelk's folder", R"(^[A-Za-z0-9][A-Za-z0-9._-]{0,59}\.key$)", 64}};

constexpr SettingsKey kKeys[]{
    {.name = "$schema",
     .kind = KeyKind::string,
     .flags = kProjectFile | kGlobalOnly | kIgnored,
     .description = "The JSON Schema editors use to check this file"},
    {.name = "additional_directories",
     .kind = KeyKind::string_list,
     .flags = kWorkspaceOnly,
     .description = "Directories added to this workspace; manage them with zelk workspace"},
    {.name = "auto_compact_percent",
     .kind = KeyKind::integer,
     .description = "Start automatic compaction at this percentage of usable input capacity",
     .minimum = 10,
     .maximum = 80},
    {.name = "auto_upgrade",
     .kind = KeyKind::boolean,
     .description = "Download and install updates in the background"},
    {.name = "cache_warming",
     .kind = KeyKind::boolean,
     .description = "Keep a waiting Claude conversation's prompt cache alive for up to 30 minutes"},
    {.name = "codex_model",
     .kind = KeyKind::string,
     .description = "Older form of models.codex",
     .replaced_by = "models.codex"},
    {.name = "collapse_tool_calls",
     .kind = KeyKind::boolean,
     .description = "Show a summary for each group of tool calls"},
    {.name = "context",
     .kind = KeyKind::boolean,
     .flags = kProjectFile,
     .description = "Load project instructions such as AGENTS.md"},
    {.name = "context_limits",
     .kind = KeyKind::object,
     .flags = kKeyedMap,
     .description = "Context limits by name, in bytes or off, as --context-limit takes them"},
    {.name = "credential_source",
     .kind = KeyKind::string,
     .description = "The saved credential zelk uses; zelk login sets it",
     .words = kCredentialSources},
    {.name = "disabledMcpjsonServers",
     .kind = KeyKind::string_list,
     .flags = kWorkspaceOnly,
     .description =
         "Project MCP servers rejected in this workspace; manage them with zelk mcp approve and reject"},
    {.name = "effort",
     .kind = KeyKind::effort,
     .description = "Reasoning effort: auto or a name the model supports; null means auto"},
    {.name = "enableAllProjectMcpServers",
     .kind = KeyKind::boolean,
     .flags = kWorkspaceOnly,
     .description = "Approve every server in this workspace's .mcp.json, also ones added later; set it with "
                    "/trust, and keep one server off with zelk mcp reject"},
    {.name = "enabledMcpjsonServers",
     .kind = KeyKind::string_list,
     .flags = kWorkspaceOnly,
     .description =
         "Project MCP servers approved in this workspace; manage them with zelk mcp approve and reject"},
    {.name = "experimental",
     .kind = KeyKind::switch_group,
     .description = "Unfinished features, off by default",
     .switches = kExperimental,
     .hidden_switch = "mods",
     .older_switch = "google"},
    {.name = "fast_mode",
     .kind = KeyKind::boolean,
     .description = "Use faster inference when the model supports it"},
    {.name = "fast_mode_model_bound",
     .kind = KeyKind::boolean,
     .description = "Managed by zelk alongside fast_mode"},
    {.name = "first_call_tool_choice",
     .kind = KeyKind::string,
     .description = "Tool choice for the first request of a turn",
     .words = kFirstToolChoices},
    {.name = "gateway_endpoint",
     .kind = KeyKind::object,
     .flags = kGlobalOnly,
     .description = "Local Sorvane address and key file",
     .properties = kGatewayEndpoint},
    {.name = "grok_model",
     .kind = KeyKind::string,
     .description = "Older form of models.grok",
     .replaced_by = "models.grok"},
    {.name = "input_appearance",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "language",
     .kind = KeyKind::string,
     .flags = kGlobalOnly,
     .description = "The language zelk shows text in: en, zh, zh-TW, ja, ko, ar, he, fa, fr, es, de, nl, pl, "
                    "pt-BR, ru, uk, it, tr, hi, id, or vi; unset follows the system locale"},
    {.name = "max_agent_steps",
     .kind = KeyKind::integer,
     .flags = kProjectFile,
     .description = "Most agent steps per turn; 0 means no limit",
     .minimum = 0},
    {.name = "max_tool_result_bytes",
     .kind = KeyKind::integer,
     .flags = kProjectFile,
     .description = "Tool output budget in model context, in bytes",
     .minimum = 1024},
    {.name = "maxxing_mode",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "message_background",
     .kind = KeyKind::boolean,
     .description = "Fill the background behind your sent messages"},
    {.name = "model",
     .kind = KeyKind::string,
     .description = "Older form of models.gateway",
     .replaced_by = "models.gateway"},
    {.name = "models",
     .kind = KeyKind::string_map,
     .flags = kKeyedMap,
     .description = "The saved model for each provider or connection, such as {\"gateway\": \"<model id>\"}"},
    {.name = "notifications",
     .kind = KeyKind::switch_group,
     .description = "Older name of sound",
     .switches = kSound,
     .successor = "sound"},
    {.name = "permission",
     .kind = KeyKind::object,
     .flags = kKeyedMap,
     .description = "Permission rules; manage them with /permissions"},
    {.name = "permission_mode",
     .kind = KeyKind::string,
     .description = "How zelk handles tool calls that need permission; yolo is an older name for full-access",
     .words = kPermissionModes},
    {.name = "prompt_history",
     .kind = KeyKind::switch_group,
     .description = "Input history",
     .switches = kPromptHistory},
    {.name = "provider",
     .kind = KeyKind::string,
     .description =
         "The service for model requests: gateway, google, codex, grok, or a name under providers"},
    {.name = "provider_order",
     .kind = KeyKind::string_list,
     .flags = kProjectFile,
     .description = "Preferred Sorvane providers, in order",
     .max_items = 8},
    {.name = "provider_strict",
     .kind = KeyKind::boolean,
     .flags = kProjectFile,
     .description = "Send Sorvane model requests only to the providers in provider_order; web search "
                    "backends are search engines, not providers, so it does not limit them"},
    {.name = "providers",
     .kind = KeyKind::object,
     .flags = kKeyedMap | kGlobalOnly,
     .description = "Named custom model connections"},
    {.name = "review_model",
     .kind = KeyKind::string,
     .description = "The Sorvane model that reviews actions in auto mode"},
    {.name = "korv_resume_rule",
     .kind = KeyKind::boolean,
     .description = "Add zelk's resume command to Korv's config, so Korv reopens sessions after a restart"},
    {.name = "korv_session_rename",
     .kind = KeyKind::boolean,
     .description =
         "In a Korv tab, name the Korv session after the chat's title when Korv lets agents rename sessions"},
    {.name = "sandbox",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "sandbox_project",
     .kind = KeyKind::string,
     .flags = kSimpleName,
     .description =
         "Brantel project name the remote runner copies the repository into; unset uses zelk-sandbox"},
    {.name = "sandbox_team",
     .kind = KeyKind::string,
     .flags = kSimpleName,
     .description = "Brantel team slug the remote runner copies the repository into; unset uses the Brantel "
                    "CLI's current team"},
    {.name = "session_titles",
     .kind = KeyKind::boolean,
     .description = "Name each session from its first prompt"},
    {.name = "shortcuts",
     .kind = KeyKind::shortcut_map,
     .flags = kKeyedMap | kGlobalOnly,
     .description = "Personal key shortcuts: a key chord such as ctrl+1 or alt+m runs one zelk command line, "
                    "such as \"/fast\", or a saved model preset"},
    {.name = "skill_match_fuzzy",
     .kind = KeyKind::refused,
     .description = "No longer supported; zelk refuses a file that sets it, so remove it"},
    {.name = "skill_symlink_authorities",
     .kind = KeyKind::string_list,
     .description = "Absolute directories that symlinked skills may resolve into"},
    {.name = "slash_menu_categories",
     .kind = KeyKind::boolean,
     .description = "Show command categories and skill sources in slash menu results"},
    {.name = "sound", .kind = KeyKind::switch_group, .description = "Sounds", .switches = kSound},
    {.name = "startup_scrollback",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "statusLine",
     .kind = KeyKind::switch_group,
     .description = "Older name of status_line",
     .switches = kStatusLine,
     .successor = "status_line"},
    {.name = "status_line",
     .kind = KeyKind::switch_group,
     .description = "What the footer shows",
     .switches = kStatusLine},
    {.name = "theme",
     .kind = KeyKind::string,
     .description =
         "off for the terminal's own colors, zelk for zelk's own (the default), light, dark, a theme zelk "
         "ships (see /theme), or the name of a theme file in ~/.zelk/themes or an enabled mod"},
    {.name = "tool_placement",
     .kind = KeyKind::string_map,
     .flags = kKeyedMap,
     .description = "When the agent gets each built-in tool: \"always\" puts the tool in every request, and "
                    "\"on_demand\" lets the agent find it when it needs it (default: on_demand for "
                    "install_skill and monitor; always for the rest)",
     .words = kPlacements},
    {.name = "trusted",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "ultrafast_mode",
     .kind = KeyKind::boolean,
     .description = "Request the higher-priced Ultrafast tier for an eligible Sorvane model"},
    {.name = "update_channel",
     .kind = KeyKind::string,
     .description = "Release channel for updates",
     .words = kChannels},
    {.name = "web_fetch_worker_model",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "workspaces",
     .kind = KeyKind::workspace_map,
     .flags = kKeyedMap | kGlobalOnly,
     .description = "Overrides for each workspace, by absolute path"},
    {.name = "yolo_acknowledged",
     .kind = KeyKind::boolean,
     .description = "Managed by zelk after you first confirm full-access mode"},
};

constexpr std::string_view kPreferences[]{"theme",
                                          "effort",
                                          "context",
                                          "fast_mode",
                                          "sound.max",
                                          "auto_upgrade",
                                          "sandbox_team",
                                          "cache_warming",
                                          "update_channel",
                                          "ultrafast_mode",
                                          "session_titles",
                                          "sound.turn_end",
                                          "provider_strict",
                                          "max_agent_steps",
                                          "korv_resume_rule",
                                          "sandbox_project",
                                          "experimental.hooks",
                                          "message_background",
                                          "korv_session_rename",
                                          "status_line.context",
                                          "collapse_tool_calls",
                                          "status_line.session",
                                          "experimental.monitor",
                                          "auto_compact_percent",
                                          "slash_menu_categories",
                                          "status_line.workspace",
                                          "max_tool_result_bytes",
                                          "prompt_history.enabled",
                                          "sound.attention_required",
                                          "experimental.sandbox_execution"};

std::optional<std::string_view> below(std::string_view key, std::string_view prefix) {
    if (key.size() <= prefix.size() || !key.starts_with(prefix)) return std::nullopt;
    return key.substr(prefix.size());
}

}  // namespace

bool SettingsKey::has_switch(std::string_view switch_name) const {
    return std::ranges::count(switches, switch_name, &Switch::name) ||
           (!hidden_switch.empty() && hidden_switch == switch_name);
}

std::span<const SettingsKey> settings_keys() { return kKeys; }

const SettingsKey* find_settings_key(std::string_view name) {
    auto found = std::ranges::find(kKeys, name, &SettingsKey::name);
    return found == std::end(kKeys) ? nullptr : found;
}

std::span<const std::string_view> preference_keys() { return kPreferences; }

std::string_view current_key_name(std::string_view name) {
    static constexpr std::string_view kRenamed[][2]{
        {"notifications", "sound"},
        {"notifications.attention_required", "sound.attention_required"},
        {"notifications.max", "sound.max"},
        {"notifications.turn_end", "sound.turn_end"},
        {"statusLine", "status_line"},
        {"statusLine.context", "status_line.context"},
        {"statusLine.session", "status_line.session"},
        {"statusLine.workspace", "status_line.workspace"}};
    for (auto [older, now] : kRenamed)
        if (name == older) return now;
    return name;
}

std::vector<std::string_view> public_key_names() {
    std::vector<std::string_view> names;
    for (const SettingsKey& key : kKeys)
        if (!key.no_longer_used()) names.push_back(key.name);
    return names;
}

std::optional<UnknownKey> find_unknown_part(std::string_view dotted_key) {
    size_t dot = dotted_key.find('.');
    const SettingsKey* key = find_settings_key(dotted_key.substr(0, dot));
    if (!key || key->no_longer_used()) return UnknownKey{dotted_key.substr(0, dot), {}, public_key_names()};
    if (dot == dotted_key.npos || key->is(kKeyedMap)) return std::nullopt;
    std::string_view member = dotted_key.substr(dot + 1);
    if (key->has_switch(member)) return std::nullopt;
    UnknownKey unknown{member, key->successor.empty() ? key->name : key->successor, {}};
    for (const Switch& known : key->switches) unknown.candidates.push_back(known.name);
    return unknown;
}

std::optional<std::string_view> placed_tool(std::string_view key) {
    auto tool = below(key, "tool_placement.");
    return tool && is_movable_tool(*tool) ? tool : std::nullopt;
}

std::optional<std::string_view> shortcut_chord(std::string_view key) { return below(key, "shortcuts."); }

}  // namespace zelk::config
