/*
 * Defines which configuration keys are known and how their values are parsed, copied and shown, in
 * one constant table that the lookups below search. A row ties a key to a field of Settings
 * through function pointers, and a group row points to switches that are settings of their own
 * under dotted keys. From the rows a flat list of settings is built once, on first use, and its
 * entries point back into the table. Older names of a group have to pass through current_key_name
 * before find_setting can find their switches. The remaining functions split dotted keys and
 * explain the unknown ones.
 */
#include "engine/config/key_table.h"

#include <algorithm>
#include <climits>

#include "base/contains.h"
#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "engine/config/layers.h"
#include "engine/config/setting_members.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

using S = Settings;
using Line = Settings::StatusLine;
using Sound = Settings::Sound;

// ---- Values with rules of their own

constexpr Member unshown(Member member) {
    // The member comes in by value, so clearing its show function changes just this copy. The
    // functions to take and read it and the error names stay, so the setting still works and
    // merely has no text to show.
    member.show = nullptr;
    return member;
}

// Stands in where the word template wants a function from value to word and the value is its own
// word.
std::string_view as_is(std::string_view text) { return text; }
// Never fails: it gives the template the same optional result as the parsers that can refuse a
// text.
std::optional<std::string> parse_text(std::string_view text) { return std::string(text); }
// Tests the name before copying it. The text isn't trimmed here, so blanks around a name reach the
// test as they were written.
std::optional<std::string> parse_sandbox_name(std::string_view text) {
    return is_sandbox_name(text) ? parse_text(text) : std::nullopt;
}
std::optional<std::string> parse_model_id(std::string_view text) {
    return is_model_id(text) ? parse_text(text) : std::nullopt;
}
// No source gives an empty view, so the caller needs no test of its own before asking for the
// word.
std::string_view source_word(const std::optional<CredentialSource>& source) {
    return source ? credential_source_word(*source) : std::string_view();
}
std::string_view channel_word(Settings::Channel channel) { return kChannelWords[channel]; }

// An empty text is as good as none.
template <auto kMember>
Reading read_text(Settings& settings, const json::Value& value) {
    if (!value.string()) return Reading::wrong_type;
    // Ignored leaves the field as it was, so a value set earlier survives an empty text. Blanks
    // count as text here, since nothing is trimmed.
    if (value.text().empty()) return Reading::ignored;
    settings.*kMember = value.text();
    return Reading::taken;
}

// The parser gets the whole JSON value and is the one to judge its type too. Any failure, be it a
// wrong type or a bad item, comes back as wrong_value, which is why the rows that use this give
// the same error name for both cases. The field is written only after the whole list has parsed,
// so a bad item can't leave half a list behind.
template <auto kParse, auto kMember>
Reading read_list(Settings& settings, const json::Value& value) {
    auto list = kParse(value);
    if (!list) return Reading::wrong_value;
    settings.*kMember = *std::move(list);
    return Reading::taken;
}

// Just the read function is taken from the template's result. The error names are left empty
// because the row for effort states its own.
constexpr auto read_effort_word = word<parse_effort, as_is, &S::effort>({}, {}).read;
Reading read_effort(Settings& settings, const json::Value& value) {
    // Null has to be caught before the word reader, so that it is stored as "auto", just as if the
    // user had written that word. Other kinds of value go on to the word reader, which also judges
    // their type.
    if (!value.is(json::Kind::null)) return read_effort_word(settings, value);
    settings.effort = "auto";
    return Reading::taken;
}

// One table serves both directions: parse_first_choice searches it by word and first_choice_word
// indexes it by value, so the two can't drift apart.
constexpr auto kFirstChoices =
    enum_words<S::FirstToolChoice>({{S::FirstToolChoice::auto_, "auto"}, {S::FirstToolChoice::none, "none"}});
// Blanks around the word and its case don't matter: " None " is trimmed to "None" and matches
// "none".
std::optional<S::FirstToolChoice> parse_first_choice(std::string_view text) {
    return kFirstChoices.find(trim(text), equal_ignoring_case);
}
std::string_view first_choice_word(S::FirstToolChoice choice) { return kFirstChoices[choice]; }
Reading read_first_choice(Settings& settings, const json::Value& value) {
    if (!value.string()) return Reading::wrong_type;
    auto choice = parse_first_choice(value.text());
    // An unknown word is passed over, not refused, and the field keeps its value. The row
    // therefore has an error name for a wrong type and none for a wrong value.
    if (!choice) return Reading::ignored;
    settings.first_call_tool_choice = *choice;
    return Reading::taken;
}

// Three outcomes for a string: blanks alone are ignored, a text that is no model id is a wrong
// value, and a good one is stored trimmed. Trimming comes first, so " some-model " is judged and
// kept as "some-model".
Reading read_review_model(Settings& settings, const json::Value& value) {
    if (!value.string()) return Reading::wrong_type;
    const std::string_view model = trim(value.text());
    if (model.empty()) return Reading::ignored;
    if (!is_model_id(model)) return Reading::wrong_value;
    settings.review_model = model;
    return Reading::taken;
}

// A provider is bound to its connection as it was declared: one never changes without the other.
void take_providers(Settings& to, const Settings& from) {
    // Both the provider row and the providers row use this function, so taking either setting from
    // another Settings moves the pair. Copying one field alone could leave a provider that refers
    // to a connection the target doesn't have, or has under another declaration.
    to.connections = from.connections;
    to.provider = from.provider;
}
std::string show_provider(const Settings& settings) {
    // With no provider set, the word of a default ProviderRef is shown, so the result is quoted
    // JSON text in either case and never an empty string.
    return json::quoted(provider_word(settings.provider.value_or(ProviderRef{})));
}
// Sets the provider alone and leaves the connections as they are. The two are brought together
// when take_providers copies them. On a wrong type or an unparsable text nothing in the settings
// changes.
Reading read_provider(Settings& settings, const json::Value& value) {
    if (!value.string()) return Reading::wrong_type;
    auto provider = parse_provider(value.text());
    if (!provider) return Reading::wrong_value;
    settings.provider = std::move(provider);
    return Reading::taken;
}

std::string show_provider_order(const Settings& settings) {
    std::string list;
    // An empty order gives an empty text and not "[]", so a caller can tell that there is nothing
    // to show.
    if (settings.provider_order.empty()) return list;
    // The writer puts its output into list, so the array must be ended before list is returned.
    // Two slugs a and b come out as a JSON array of two strings in the order of preference.
    json::Writer writer(list);
    writer.begin_array();
    for (const std::string& slug : settings.provider_order) writer.value(slug);
    writer.end_array();
    return list;
}

// ---- The rows

constexpr Switch kExperimental[]{
    {"experimental.hooks", "Run hooks from hook files; zelk runs only hooks you trust", kPreference,
     on_or_off<&S::hooks>("InvalidExperimentalHooksType")},
    {"experimental.monitor",
     "Offer the monitor tool: the agent starts a command and its output arrives as messages", kPreference,
     on_or_off<&S::monitor>("InvalidExperimentalMonitorType")},
    {"experimental.sandbox_execution",
     "Run shell commands in a Brantel Sandbox as rules in ~/.zelk/sandbox/config.json say", kPreference,
     on_or_off<&S::sandbox_execution>("InvalidExperimentalSandboxExecutionType")},
    {"experimental.workspace_capture",
     "Record the repository's state at each turn's start and end in the session, for evals", 0,
     on_or_off<&S::workspace_capture>("InvalidExperimentalWorkspaceCaptureType")}};
// Shared by the rows sound and notifications. The keys are spelled with the newer name alone,
// which is what lets current_key_name turn "notifications.max" into "sound.max" by returning the
// key of the matching switch. The second pointer in each member leads into the nested Sound
// struct.
constexpr Switch kSound[]{
    {"sound.attention_required", "Play a sound when zelk needs your attention", kPreference,
     on_or_off<&S::sound, &Sound::attention_required>("InvalidNotificationAttentionRequiredType")},
    {"sound.max", "Play extra interaction sounds when sound is on", kPreference,
     on_or_off<&S::sound, &Sound::max>("InvalidNotificationMaxType")},
    {"sound.turn_end", "Play a sound when a turn finishes", kPreference,
     on_or_off<&S::sound, &Sound::turn_end>("InvalidNotificationTurnEndType")}};
// Shared by status_line and its older name statusLine. Flags belong to the single switch and
// aren't inherited from the group's row: list_settings copies those given here, so context and
// session can carry kForAll while workspace carries kGlobalOnly.
constexpr Switch kStatusLine[]{
    {"status_line.context", "Show context usage in the footer", kPreference | kForAll,
     on_or_off<&S::status_line, &Line::context>("InvalidStatusLineContextType"), "statusline_context"},
    {"status_line.session", "Show the session title in the footer", kPreference | kForAll,
     on_or_off<&S::status_line, &Line::session>("InvalidStatusLineSessionType"), "statusline_session"},
    {"status_line.workspace", "Show the workspace path and Git branch in the footer",
     kPreference | kGlobalOnly,
     on_or_off<&S::status_line, &Line::workspace>("InvalidStatusLineWorkspaceType")}};
// A group with one switch, bound straight to a bool of Settings, so one member pointer is enough
// where the sounds and the status line need two.
constexpr Switch kPromptHistory[]{
    {"prompt_history.enabled", "Save prompts and slash commands for input history", kPreference | kForAll,
     on_or_off<&S::prompt_history>("InvalidPromptHistoryEnabledType"), "prompt_history_enabled"}};
// These words are listed apart from parse_credential_source, which does the reading. A source that
// is added has to be entered in both places, or the row's list and what is accepted will differ.
constexpr std::string_view kCredentialSources[]{
    "brantel_oidc_token",   "sorvane_api_key",   "zelk_login",     "stored_key",
    "chatgpt_subscription", "grok_subscription", "gemini_api_key", "google_subscription"};
// The same two words stand in kFirstChoices, which does the parsing. A change to one has to be
// made in the other.
constexpr std::string_view kFirstToolChoices[]{"auto", "none"};
// The row takes its words from here but reads through parse_permission_mode. "yolo" is listed
// because it is still an older spelling of full-access, as the row's description tells the user.
constexpr std::string_view kPermissionModes[]{"ask", "auto", "full-access", "yolo"};
constexpr std::string_view kPlacements[]{"always", "on_demand", "direct", "toolbox"};
constexpr std::string_view kChannels[]{"stable", "dev"};
constexpr ObjectProperty kGatewayEndpoint[]{
    {"base_url", "Loopback gateway address",
     R"(^http://(127\.0\.0\.1|\[::1\]):(6553[0-5]|655[0-2][0-9]|65[0-4][0-9]{2}|6[0-4][0-9]{3}|[1-5][0-9]{4}|[1-9][0-9]{0,3})/?$)",
     23},
    {"key_file", "Key filename in zelk's folder", R"(^[A-Za-z0-9][A-Za-z0-9._-]{0,59}\.key$)", 64}};

// A row whose member has no take function is a known key but no setting: list_settings passes over
// it, though find_settings_key still finds it. A member written out in full gives, in order, take,
// same, show and read, then the error names for a wrong type and a wrong value. The providers row
// gives take alone, so the others must be tested before they are called. Row order decides the
// order of the lists made from the table. Names must be unique, since a search stops at the first
// match.
constexpr SettingsKey kKeys[]{
    {.name = "$schema",
     .kind = KeyKind::string,
     .flags = kProjectFile | kGlobalOnly | kIgnored,
     .description = "The JSON Schema editors use to check this file"},
    {.name = "additional_directories",
     .kind = KeyKind::string_list,
     .flags = kWorkspaceOnly,
     .description = "Directories added to this workspace; manage them with zelk workspace",
     .member = filed<&S::additional_directories>(),
     .instead = "use zelk workspace"},
    {.name = "auto_compact_percent",
     .kind = KeyKind::integer,
     .flags = kPreference | kForAll,
     .description = "Start automatic compaction at this percentage of usable input capacity",
     .member = number<10, 80, &S::auto_compact_percent>("InvalidAutoCompactPercentType",
                                                        "InvalidAutoCompactPercentValue")},
    {.name = "auto_upgrade",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Download and install updates in the background",
     .member = on_or_off<&S::auto_upgrade>("InvalidAutoUpgradeType")},
    {.name = "cache_warming",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Keep a waiting Claude conversation's prompt cache alive for up to 30 minutes",
     .member = on_or_off<&S::cache_warming>("InvalidCacheWarmingType")},
    {.name = "codex_model",
     .kind = KeyKind::string,
     .description = "Older form of models.codex",
     .replaced_by = "models.codex",
     .instead = "use /model in a session"},
    {.name = "collapse_tool_calls",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Show a summary for each group of tool calls",
     .member = on_or_off<&S::collapse_tool_calls>("InvalidCollapseToolCallsType"),
     .kept_as = "collapse_tool_calls"},
    {.name = "context",
     .kind = KeyKind::boolean,
     .flags = kProjectFile | kPreference | kForAll,
     .description = "Load project instructions such as AGENTS.md",
     .member = on_or_off<&S::project_instructions>("InvalidContextType")},
    {.name = "context_limits",
     .kind = KeyKind::object,
     .flags = kKeyedMap,
     .description = "Context limits by name, in bytes or off, as --context-limit takes them",
     .member = filed<&S::context_limits>(),
     .instead = "use --context-limit for one run, or edit @"},
    {.name = "credential_source",
     .kind = KeyKind::string,
     .description = "The saved credential zelk uses; zelk login sets it",
     .words = kCredentialSources,
     .member = unshown(word<parse_credential_source, source_word, &S::credential_source>(
         "InvalidCredentialSourceType", "InvalidCredentialSource")),
     .instead = "use zelk login"},
    {.name = "disabledMcpjsonServers",
     .kind = KeyKind::string_list,
     .flags = kWorkspaceOnly,
     .description =
         "Project MCP servers rejected in this workspace; manage them with zelk mcp approve and reject",
     .instead = "use zelk mcp approve or reject"},
    {.name = "effort",
     .kind = KeyKind::effort,
     .flags = kPreference | kForAll,
     .description = "Reasoning effort: auto or a name the model supports; null means auto",
     .member = {take<&S::effort>, same<&S::effort>, word<parse_effort, as_is, &S::effort>({}, {}).show,
                read_effort, "InvalidEffortType", "InvalidEffortValue"},
     .kept_as = "effort"},
    {.name = "enableAllProjectMcpServers",
     .kind = KeyKind::boolean,
     .flags = kWorkspaceOnly,
     .description = "Approve every server in this workspace's .mcp.json, also ones added later; set it with "
                    "/trust, and keep one server off with zelk mcp reject",
     .instead = "use /trust in a session"},
    {.name = "enabledMcpjsonServers",
     .kind = KeyKind::string_list,
     .flags = kWorkspaceOnly,
     .description =
         "Project MCP servers approved in this workspace; manage them with zelk mcp approve and reject",
     .instead = "use zelk mcp approve or reject"},
    {.name = "experimental",
     .kind = KeyKind::switch_group,
     .description = "Unfinished features, off by default",
     .switches = kExperimental,
     .hidden_switch = "mods",
     .older_switch = "google",
     .member = {.wrong_type = "InvalidExperimentalType"},
     .instead = "set experimental.hooks, experimental.monitor, or experimental.sandbox_execution"},
    {.name = "fast_mode",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Use faster inference when the model supports it",
     .member = on_or_off<&S::fast_mode>("InvalidFastModeType"),
     .kept_as = "fast_mode"},
    {.name = "fast_mode_model_bound",
     .kind = KeyKind::boolean,
     .flags = kForAll,
     .description = "Managed by zelk alongside fast_mode",
     .member = unshown(on_or_off<&S::fast_mode_model_bound>("InvalidFastModeBindingType")),
     .instead = "zelk manages it"},
    {.name = "first_call_tool_choice",
     .kind = KeyKind::string,
     .description = "Tool choice for the first request of a turn",
     .words = kFirstToolChoices,
     .member = {take<&S::first_call_tool_choice>, same<&S::first_call_tool_choice>,
                word<parse_first_choice, first_choice_word, &S::first_call_tool_choice>({}, {}).show,
                read_first_choice, "InvalidFirstCallToolChoiceType"}},
    {.name = "gateway_endpoint",
     .kind = KeyKind::object,
     .flags = kGlobalOnly,
     .description = "Local Sorvane address and key file",
     .properties = kGatewayEndpoint,
     .member = filed<&S::gateway_endpoint>()},
    {.name = "grok_model",
     .kind = KeyKind::string,
     .description = "Older form of models.grok",
     .replaced_by = "models.grok",
     .instead = "use /model in a session"},
    {.name = "input_appearance",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "language",
     .kind = KeyKind::string,
     .flags = kGlobalOnly,
     .description = "The language zelk shows text in: en, zh, zh-TW, ja, ko, ar, he, fa, fr, es, de, nl, pl, "
                    "pt-BR, ru, uk, it, tr, hi, id, or vi; unset follows the system locale",
     .member = unshown({take<&S::language>, same<&S::language>, nullptr, read_text<&S::language>}),
     .instead = "use --lang or ZELK_LANG for one run, or edit @"},
    {.name = "max_agent_steps",
     .kind = KeyKind::integer,
     .flags = kProjectFile | kPreference | kForAll,
     .description = "Most agent steps per turn; 0 means no limit",
     .member =
         number<0, INT64_MAX, &S::max_agent_steps>("InvalidMaxAgentStepsType", "InvalidMaxAgentStepsValue")},
    {.name = "max_tool_result_bytes",
     .kind = KeyKind::integer,
     .flags = kProjectFile | kPreference | kForAll,
     .description = "Tool output budget in model context, in bytes",
     .member = number<1024, INT64_MAX, &S::max_tool_result_bytes>("InvalidMaxToolResultBytesType",
                                                                  "InvalidMaxToolResultBytesValue")},
    {.name = "maxxing_mode",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "message_background",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Fill the background behind your sent messages",
     .member = on_or_off<&S::message_background>("InvalidMessageBackgroundType")},
    {.name = "model",
     .kind = KeyKind::string,
     .flags = kForAll,
     .description = "Older form of models.gateway",
     .replaced_by = "models.gateway",
     .kept_as = "model",
     .instead = "use /model in a session"},
    {.name = "models",
     .kind = KeyKind::string_map,
     .flags = kKeyedMap,
     .description = "The saved model for each provider or connection, such as {\"gateway\": \"<model id>\"}",
     .member = filed<&S::models>(),
     .instead = "use /model in a session"},
    {.name = "notifications",
     .kind = KeyKind::switch_group,
     .description = "Older name of sound",
     .switches = kSound,
     .successor = "sound"},
    {.name = "permission",
     .kind = KeyKind::object,
     .flags = kKeyedMap,
     .description = "Permission rules; manage them with /permissions",
     .member = filed<&S::permission_rules>(),
     .instead = "use /permissions in a session"},
    {.name = "permission_mode",
     .kind = KeyKind::string,
     .flags = kForAll,
     .description = "How zelk handles tool calls that need permission; yolo is an older name for full-access",
     .words = kPermissionModes,
     .member = word<parse_permission_mode, permission_mode_word, &S::permission_mode>(
         "InvalidPermissionModeType", "InvalidPermissionMode"),
     .kept_as = "permission_mode",
     .instead = "use /permissions in a session, or --permission-mode for one run"},
    {.name = "prompt_history",
     .kind = KeyKind::switch_group,
     .description = "Input history",
     .switches = kPromptHistory,
     .member = {.wrong_type = "InvalidPromptHistoryType"},
     .instead = "set prompt_history.enabled"},
    {.name = "provider",
     .kind = KeyKind::string,
     .description = "The service for model requests: gateway, google, codex, grok, or a name under providers",
     .member = {take_providers, same<&S::provider>, show_provider, read_provider, "InvalidProviderType",
                "InvalidProviderValue"},
     .instead = "use zelk provider <name>"},
    {.name = "provider_order",
     .kind = KeyKind::string_list,
     .flags = kProjectFile,
     .description = "Preferred Sorvane providers, in order",
     .max_items = 8,
     .member = {take<&S::provider_order>, same<&S::provider_order>, show_provider_order,
                read_list<read_provider_order, &S::provider_order>, "InvalidProviderOrderValue",
                "InvalidProviderOrderValue"},
     .instead = "use --provider-order for one run, or edit @"},
    {.name = "provider_strict",
     .kind = KeyKind::boolean,
     .flags = kProjectFile | kPreference | kForAll,
     .description = "Send Sorvane model requests only to the providers in provider_order; web search "
                    "backends are search engines, not providers, so it does not limit them",
     .member = on_or_off<&S::provider_strict>("InvalidProviderStrictType")},
    {.name = "providers",
     .kind = KeyKind::object,
     .flags = kKeyedMap | kGlobalOnly,
     .description = "Named custom model connections",
     .member = {take_providers}},
    {.name = "review_model",
     .kind = KeyKind::string,
     .description = "The Sorvane model that reviews actions in auto mode",
     .member = {take<&S::review_model>, same<&S::review_model>,
                word<parse_model_id, as_is, &S::review_model>({}, {}).show, read_review_model,
                "InvalidReviewModelType", "InvalidReviewModelValue"},
     .instead = "edit @, or set ZELK_REVIEW_MODEL for one run"},
    {.name = "korv_resume_rule",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Add zelk's resume command to Korv's config, so Korv reopens sessions after a restart",
     .member = on_or_off<&S::korv_resume_rule>("InvalidKorvResumeRuleType")},
    {.name = "korv_session_rename",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description =
         "In a Korv tab, name the Korv session after the chat's title when Korv lets agents rename sessions",
     .member = on_or_off<&S::korv_session_rename>("InvalidKorvSessionRenameType")},
    {.name = "sandbox",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "sandbox_project",
     .kind = KeyKind::string,
     .flags = kPreference | kForAll,
     .description =
         "Brantel project name the remote runner copies the repository into; unset uses zelk-sandbox",
     .member = word<parse_sandbox_name, as_is, &S::sandbox_project>("InvalidSandboxProjectType",
                                                                    "InvalidSandboxProjectValue")},
    {.name = "sandbox_team",
     .kind = KeyKind::string,
     .flags = kPreference | kForAll,
     .description = "Brantel team slug the remote runner copies the repository into; unset uses the Brantel "
                    "CLI's current team",
     .member = word<parse_sandbox_name, as_is, &S::sandbox_team>("InvalidSandboxTeamType",
                                                                 "InvalidSandboxTeamValue")},
    {.name = "session_titles",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Name each session from its first prompt",
     .member = on_or_off<&S::session_titles>("InvalidSessionTitlesType"),
     .kept_as = "session_titles"},
    {.name = "shortcuts",
     .kind = KeyKind::shortcut_map,
     .flags = kKeyedMap | kGlobalOnly,
     .description = "Personal key shortcuts: a key chord such as ctrl+1 or alt+m runs one zelk command line, "
                    "such as \"/fast\", or a saved model preset",
     .member = filed<&S::shortcuts>(),
     .instead = "set shortcuts.<chord> to a command such as /fast or a model preset, or unset it"},
    {.name = "skill_match_fuzzy",
     .kind = KeyKind::refused,
     .description = "No longer supported; zelk refuses a file that sets it, so remove it",
     .instead = "zelk manages it"},
    {.name = "skill_symlink_authorities",
     .kind = KeyKind::string_list,
     .description = "Absolute directories that symlinked skills may resolve into",
     .member = unshown({take<&S::skill_symlink_authorities>, same<&S::skill_symlink_authorities>, nullptr,
                        read_list<parse_symlink_authorities, &S::skill_symlink_authorities>,
                        "InvalidSkillSymlinkAuthorities", "InvalidSkillSymlinkAuthorities"})},
    {.name = "slash_menu_categories",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Show command categories and skill sources in slash menu results",
     .member = on_or_off<&S::slash_menu_categories>("InvalidSlashMenuCategoriesType"),
     .kept_as = "slash_menu_categories"},
    {.name = "sound",
     .kind = KeyKind::switch_group,
     .description = "Sounds",
     .switches = kSound,
     .instead = "set sound.attention_required, sound.max, or sound.turn_end"},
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
     .switches = kStatusLine,
     .instead = "set status_line.context, status_line.session, or status_line.workspace"},
    {.name = "theme",
     .kind = KeyKind::string,
     .flags = kPreference | kForAll,
     .description =
         "off for the terminal's own colors, zelk for zelk's own (the default), light, dark, a theme zelk "
         "ships (see /theme), or the name of a theme file in ~/.zelk/themes or an enabled mod",
     .member = {take<&S::theme>, same<&S::theme>, word<parse_text, as_is, &S::theme>({}, {}).show,
                read_text<&S::theme>, "InvalidThemeType"}},
    {.name = "tool_placement",
     .kind = KeyKind::string_map,
     .flags = kKeyedMap,
     .description =
         "When the agent gets each built-in tool: \"always\" puts the tool in every request, and "
         "\"on_demand\" lets the agent find it when it needs it (default: on_demand for "
         "diff_files, folder_tree, git_history, install_skill, json_query, and monitor; always for "
         "the rest)",
     .words = kPlacements,
     .member = filed<&S::tools_on_demand>(),
     .instead = "set tool_placement.<tool> to always or on_demand"},
    {.name = "trusted",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "ultrafast_mode",
     .kind = KeyKind::boolean,
     .flags = kPreference | kForAll,
     .description = "Request the higher-priced Ultrafast tier for an eligible Sorvane model",
     .member = on_or_off<&S::ultrafast_mode>("InvalidUltrafastModeType"),
     .kept_as = "ultrafast_mode"},
    {.name = "update_channel",
     .kind = KeyKind::string,
     .flags = kPreference | kForAll,
     .description = "Release channel for updates",
     .words = kChannels,
     .member = word<parse_update_channel, channel_word, &S::update_channel>("InvalidUpdateChannelType",
                                                                            "InvalidUpdateChannelValue"),
     .kept_as = "update_channel"},
    {.name = "web_fetch_worker_model",
     .kind = KeyKind::none,
     .flags = kIgnored,
     .description = "No longer used; zelk ignores it"},
    {.name = "workspaces",
     .kind = KeyKind::workspace_map,
     .flags = kKeyedMap | kGlobalOnly,
     .description = "Overrides for each workspace, by absolute path",
     .instead = "use zelk workspace"},
    {.name = "yolo_acknowledged",
     .kind = KeyKind::boolean,
     .description = "Managed by zelk after you first confirm full-access mode",
     .member = unshown(on_or_off<&S::yolo_acknowledged>("InvalidYoloAcknowledgedType")),
     .instead = "zelk manages it"},
};

// Flattens rows and their switches into one list in table order. Entries hold pointers to the rows
// and members of kKeys, which is constant and lives as long as the program, so they stay valid
// however the vector grows.
std::vector<Setting> list_settings() {
    std::vector<Setting> all;
    for (const SettingsKey& row : kKeys) {
        // Without this, the shared switches would be listed twice. As notifications stands before
        // sound, a search for "sound.max" would then stop at the entry that points to the older
        // row.
        if (!row.successor.empty()) continue;  // an older name
        // The take function marks a real setting. A group such as sound has none, so the group
        // itself isn't listed and only its switches are.
        if (row.member.take) all.push_back({row.name, &row, &row.member, row.flags, row.kept_as});
        // Runs for each row that isn't an older name. Rows without switches have an empty span and
        // add nothing here.
        for (const Switch& one : row.switches)
            all.push_back({one.key, &row, &one.member, one.flags, one.kept_as});
    }
    return all;
}

// Gives what follows the prefix, which the caller passes with its dot: "shortcuts.ctrl+1" below
// "shortcuts." is "ctrl+1". The result is a view into key and lives no longer than the text behind
// it.
std::optional<std::string_view> below(std::string_view key, std::string_view prefix) {
    // A key equal to the prefix is turned away too, so a result is never empty.
    if (key.size() <= prefix.size() || !key.starts_with(prefix)) return std::nullopt;
    return key.substr(prefix.size());
}

}  // namespace

bool SettingsKey::has_switch(std::string_view switch_name) const {
    // The hidden switch is accepted but stays out of the candidates that find_unknown_part offers,
    // as those come from switches. The test for an empty hidden_switch matters for a key that ends
    // in its dot, such as "sound.": its empty switch name would otherwise equal the unset field
    // and pass as known.
    return contains(switches, switch_name, &Switch::name) ||
           (!hidden_switch.empty() && hidden_switch == switch_name);
}

std::span<const SettingsKey> settings_keys() { return kKeys; }

// Wants the part before the first dot, in exact case: "sound" is found and "sound.max" is not.
// Null means that no row has the name. Rows for older and ignored keys are found as well, so the
// caller must look at the row before using it.
const SettingsKey* find_settings_key(std::string_view name) {
    auto found = std::ranges::find(kKeys, name, &SettingsKey::name);
    return found == std::end(kKeys) ? nullptr : found;
}

std::span<const Setting> all_settings() {
    // Built on the first call and never changed afterwards, so the span, and the pointers that
    // find_setting gives out, stay good for the rest of the run. The language makes the first
    // call's initialization safe between threads.
    static const std::vector<Setting> all = list_settings();
    return all;
}

// Finds settings by their full key, so "sound.max" is found, but not the group "sound". An older
// spelling such as "notifications.max" gives null until current_key_name has translated it.
// Entries under a keyed map, such as "shortcuts.ctrl+1", aren't in the list either; shortcut_chord
// and placed_tool take those apart.
const Setting* find_setting(std::string_view dotted_key) {
    const std::span<const Setting> all = all_settings();
    auto found = std::ranges::find(all, dotted_key, &Setting::key);
    return found == all.end() ? nullptr : &*found;
}

// Translates older group names and leaves other text alone. "statusLine.context" is cut at its
// dot, the row statusLine is found with its successor status_line, and the switch named context
// supplies "status_line.context". The result is either the argument's own view or a view of
// constant text in the table, so the argument's text must outlive it.
std::string_view current_key_name(std::string_view name) {
    // With no dot, find gives npos, and the smaller value is the whole length. The name before the
    // dot is then the full text, and the comparison with name.size() below detects the case.
    const size_t dot = std::min(name.find('.'), name.size());
    const SettingsKey* older = find_settings_key(name.substr(0, dot));
    // Only successor counts here. A key with replaced_by, such as "model", is returned as it came.
    if (!older || older->successor.empty()) return name;
    if (dot == name.size()) return older->successor;
    for (const Switch& one : older->switches)
        if (one.name() == name.substr(dot + 1)) return one.key;
    // An unknown switch under an older name keeps its spelling, so a later message can quote what
    // the user wrote.
    return name;
}

std::vector<std::string_view> public_key_names() {
    std::vector<std::string_view> names;
    for (const SettingsKey& key : kKeys)
        if (!key.no_longer_used()) names.push_back(key.name);
    return names;
}

// Returns nothing when the key is acceptable, otherwise the part that isn't known, the key it
// stands under, and names to suggest. "colour.x" yields "colour" with the public key names as
// candidates, while "sound.loud" yields "loud" under sound with that group's switches.
std::optional<UnknownKey> find_unknown_part(std::string_view dotted_key) {
    // May be npos. The substr calls that start at 0 then take the whole key, which is what a key
    // without a dot needs.
    size_t dot = dotted_key.find('.');
    const SettingsKey* key = find_settings_key(dotted_key.substr(0, dot));
    if (!key || key->no_longer_used()) return UnknownKey{dotted_key.substr(0, dot), {}, public_key_names()};
    // This has to come before the member is cut out: npos + 1 wraps to 0, and the whole key would
    // pass for its own member. Under a keyed map the names are the user's, so they aren't judged
    // here; "permission.anything" passes.
    if (dot == dotted_key.npos || key->is(kKeyedMap)) return std::nullopt;
    std::string_view member = dotted_key.substr(dot + 1);
    if (key->has_switch(member)) return std::nullopt;
    // A mistake under an older name is reported under the newer one: "notifications.loud" gives
    // "loud" under sound, which steers the user to the current spelling.
    UnknownKey unknown{member, key->successor.empty() ? key->name : key->successor, {}};
    // A key without switches, such as theme, leaves the candidates empty: "theme.x" is reported
    // with nothing to suggest.
    for (const Switch& known : key->switches) unknown.candidates.push_back(known.name());
    return unknown;
}

// "tool_placement.monitor" is cut to "monitor" and then put to is_movable_tool. A key elsewhere
// and a tool that can't be moved both give nothing, so the caller can't tell them apart from the
// result.
std::optional<std::string_view> placed_tool(std::string_view key) {
    auto tool = below(key, "tool_placement.");
    return tool && is_movable_tool(*tool) ? tool : std::nullopt;
}

// The chord comes back unchecked, as everything after the first dot. A chord that itself holds a
// dot stays whole: "shortcuts.ctrl+." gives "ctrl+.".
std::optional<std::string_view> shortcut_chord(std::string_view key) { return below(key, "shortcuts."); }

}  // namespace zelk::config
