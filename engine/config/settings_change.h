#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/error.h"
#include "engine/config/mcp_choices.h"
#include "engine/config/settings.h"

namespace zelk::json {
class Editor;
class Value;
}  // namespace zelk::json

// What the engine changes in settings.json, apart from how the file is written.
namespace zelk::config {

// The user's own settings. Where workspaces have another value of a key that is set here, they lose it:
//     UserChange().set("theme", "dark").set("fast_mode", true)
struct UserChange {
    std::vector<std::pair<std::string, std::string>> values;  // dotted key, JSON
    std::vector<std::string> reset;                           // dotted keys that go back to their default
    std::optional<SavedModel> model;                          // the model that is saved for its provider
    bool clear_workspace_sounds{};                            // the sounds' keys stay in workspaces otherwise

    struct Shortcut {  // neither command nor preset: unbound
        std::string key;
        std::string command, preset_json;
        std::function<bool(const json::Value& shortcuts)> check;  // of the whole map, by who runs them
    };
    std::optional<Shortcut> shortcut;

    UserChange& set(std::string key, std::string_view text);
    UserChange& set(std::string key, const char* text) { return set(std::move(key), std::string_view(text)); }
    UserChange& set(std::string key, bool on);
    UserChange& set(std::string key, uint64_t number);
    UserChange& set(std::string key, int number) { return set(std::move(key), uint64_t(number)); }
};

// A workspace's additional folders.
struct DirectoryChange {
    std::string workspace;
    enum class Action { add, remove, clear } action{};
    std::string directory;
    // Saved text, and the folder that it stands for.
    std::vector<std::pair<std::string, std::string>> resolved;
    std::vector<std::string> also;  // more folders to save with an added one
};

// Permission rules: the user's, or those of one workspace.
struct RuleChange {
    std::string workspace;  // empty: everywhere
    enum class Action { remember, forget, revoke_allowed } action{};
    std::string tool, pattern;
    PermissionRule::Decision decision{};
    enum class Kind { all, commands, tools, urls, web_fetch_domains } kind{};  // of those that are revoked
};

// Which servers of a project's MCP file the user trusts.
struct McpChange {
    std::string workspace;
    enum class Action { approve, reject, approve_all, revoke_all } action{};
    std::string server;
};

// A provider connection under `providers`, made, replaced or removed whole.
struct ConnectionChange {
    std::string id;
    std::string connection;  // as JSON; empty: the connection goes, and what was chosen for it
    std::string model;       // the one to begin with; empty: the choice stays as it is
    bool choose{};           // it becomes the provider that is used
};

// What its caller does to the file. Whether anything changed; it may be called several times.
struct FileChange {
    std::function<Result<bool>(json::Editor& settings)> apply;
};

using SettingsChange =
    std::variant<UserChange, DirectoryChange, RuleChange, McpChange, ConnectionChange, FileChange>;

// Refuses a change that could never be written: InvalidSettingsFormat, InvalidDurableField.
Result<void> check_change(const SettingsChange& change);

struct AppliedChange {
    bool changed{};
    size_t removed_overrides{}, touched_workspaces{};
    std::vector<std::string> cleared;  // preferences that workspaces had of their own: "model", "effort"…
    bool approval_withdrawn{};
};
// After an error the text is of no use any more. InvalidSettingsFormat; ShortcutsMalformed, ShortcutOccupied,
// ShortcutInvalid; TooManyDirectories.
Result<AppliedChange> apply_change(json::Editor& settings, const SettingsChange& change);

// Whether the values of known keys are of the right kind and within their bounds.
Result<void> check_settings_object(const json::Value& object, bool is_workspace);

}  // namespace zelk::config
