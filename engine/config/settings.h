#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/connections.h"
#include "engine/config/context_limits.h"
#include "engine/conversation/choices.h"

// What the user's files and environment say, as one record that every room reads.
namespace zelk::config {

struct SavedModel {
    std::string provider;  // "gateway", "codex", "grok", "google" or a connection's id
    std::string model;
};
struct PermissionRule {
    std::string tool, pattern;
    enum class Decision { allow, ask, deny } decision{};
    bool workspace{};  // from this workspace's entry, not for all
};
struct AdditionalDirectory {
    std::string path;     // resolved
    std::string written;  // as it stands in the settings or on the command line
    bool saved{}, command_line{}, present{}, active{};
};
struct GatewayEndpoint {  // a gateway on this machine
    std::string base_url, key_file;
    std::string_view error;  // why it can't be used, as an error's name; then no other gateway may be either
};

std::vector<std::string> first_tools_on_demand();

struct Settings {
    // Models
    std::optional<ProviderRef> provider;  // none chosen: the gateway
    std::vector<Connection> connections;
    std::vector<SavedModel> models;
    std::string environment_model;  // ZELK_MODEL, which beats the saved ones
    Effort effort = "auto";
    bool fast_mode{}, ultrafast_mode{}, fast_mode_model_bound{};
    std::vector<std::string> provider_order;  // of the gateway
    bool provider_strict{};
    std::string review_model;  // empty: the default
    std::optional<CredentialSource> credential_source;
    std::optional<GatewayEndpoint> gateway_endpoint;
    bool cache_warming = true;

    // Turns and tools
    PermissionMode permission_mode = PermissionMode::auto_;
    std::vector<PermissionRule> permission_rules;  // the last that matches decides
    bool yolo_acknowledged{};
    std::vector<AdditionalDirectory> additional_directories;
    uint64_t max_agent_steps{};  // 0: no limit
    uint64_t max_tool_result_bytes = 32768;
    int auto_compact_percent = 65;
    ContextLimits context_limits;
    // Wait in the toolbox; all others are always offered.
    std::vector<std::string> tools_on_demand = first_tools_on_demand();
    enum class FirstToolChoice { auto_, none } first_call_tool_choice{};
    bool project_instructions = true;  // `context`
    std::vector<std::string> skill_symlink_authorities;
    std::string sandbox_team, sandbox_project;
    bool hooks{}, monitor{}, workspace_capture{}, sandbox_execution{};  // `experimental`

    // What people see and hear
    std::string theme;      // empty: the default
    std::string language;   // empty: the system's
    std::string shortcuts;  // the object as JSON, for the terminal's key bindings; empty: none
    bool slash_menu_categories{}, collapse_tool_calls{};
    bool message_background = true, session_titles = true, prompt_history = true;
    struct StatusLine {
        bool context = true, session{}, workspace = true;
    } status_line;
    struct Sound {
        bool turn_end{}, attention_required{}, max{};
    } sound;

    // Outside of a session
    bool auto_upgrade = true;
    enum class Channel { stable, dev } update_channel{};
    bool korv_resume_rule = true, korv_session_rename = true;
};

// Where a value comes from; later ones win.
enum class Source { default_, project, user, workspace, environment };

// Something about the files or the environment that the user should know. The numbers are fixed.
struct SettingsProblem {
    enum class Code {
        unusable_file,
        file_too_large,
        unsafe_path,
        permissions_unsupported,
        access_narrowed,
        invalid_model,
        user_only_key,
        workspace_preferences,
        backup_available,
        retired_key,
        invalid_context_limits,
        invalid_tool_placement,
        older_tool_placement_words,
        shortcuts_problem,
        additional_directories_problem,
        invalid_skill_symlink_authorities,
        env_ultrafast,
        env_provider_order,
        env_provider_strict,
        env_review_model,
        env_permission_mode,
        env_max_agent_steps,
        env_auto_compact_percent,
        connection_warning,
        mod_connection_problem,
        proxy_ignored = 25,
        gateway_base_url_ignored
    } code{};
    bool in_project_file{};  // else the user's
    std::string text;        // a key, a path or a reason, by code
};
// "~/.zelk/settings.json is ignored: zelk can't read it as settings"
std::string problem_text(const SettingsProblem& problem);
bool is_blocking(SettingsProblem::Code code);  // its file, or a part of it, was not used
std::string user_settings_label();             // "~/.zelk/settings.json", as people know it

struct LoadedSettings {
    Settings settings;
    std::vector<SettingsProblem> problems;

    struct KeySource {
        std::string key;
        Source source{};
    };
    std::vector<KeySource> sources;  // keys that something set, dotted; ask source_of
    Source source_of(std::string_view key) const;
};

struct LoadOptions {
    bool ignore_provider{};  // another one was chosen for this run: the saved one is not even checked
};

// The settings for work in `workspace` (an absolute path): .zelk.json there, settings.json in the state
// folder and its entry for the workspace, and the environment. What can't be used is left out and told in
// `problems`. Fails only where going on would reach a provider that the user didn't choose:
// InvalidProviderValue, UnknownConfiguredProvider, and the errors of a broken `models` or `providers`.
Result<LoadedSettings> load_settings(const std::string& workspace, const LoadOptions& options = {});

}  // namespace zelk::config
