#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Every key that may stand in settings.json, in a workspace's entry there, or in .zelk.json. Reader, writer,
// `zelk config`, the JSON schema and the doctor share this table.
namespace zelk::config {

enum class KeyKind : uint8_t {
    none,
    boolean,
    integer,
    string,
    effort,  // a string, or null for auto
    string_list,
    string_map,
    switch_group,  // named booleans
    object,
    workspace_map,  // workspace entries by absolute path
    shortcut_map,
    refused  // a file that holds it isn't used
};

struct Switch {
    std::string_view name, description;
};
struct ObjectProperty {
    std::string_view name, description, pattern;
    size_t max_length{};
};

// Where a key may stand and how it is treated.
enum KeyFlags : uint8_t {
    kProjectFile = 1,    // in .zelk.json too
    kWorkspaceOnly = 2,  // in a workspace's entry only
    kGlobalOnly = 4,     // at the top of settings.json only
    kIgnored = 8,        // has no effect
    kKeyedMap = 16,      // its members' names are the user's
    kSimpleName = 32,    // letters, digits, "-", "_", "."
};

struct SettingsKey {
    std::string_view name;
    KeyKind kind{};
    uint8_t flags{};
    std::string_view description;
    std::span<const Switch> switches{};
    std::string_view hidden_switch{}, older_switch{};  // accepted, but in no schema
    std::span<const std::string_view> words{};         // what a string may be
    std::optional<int64_t> minimum{}, maximum{};
    size_t max_items{};                            // 0: no limit
    std::string_view replaced_by{};                // the dotted key that holds this value now
    std::string_view successor{};                  // the newer name of this object
    std::span<const ObjectProperty> properties{};  // all are required

    bool is(KeyFlags flag) const { return flags & flag; }
    bool has_switch(std::string_view switch_name) const;  // hidden ones too
    bool no_longer_used() const { return kind == KeyKind::none; }
};

std::span<const SettingsKey> settings_keys();  // 59, in alphabetical order but for later renamings
const SettingsKey* find_settings_key(std::string_view name);

// The dotted keys that `zelk config set` and `unset` change, besides tool_placement.<tool> and
// shortcuts.<chord>.
std::span<const std::string_view> preference_keys();

// "statusLine.context" is "status_line.context" now; other names come back as they are.
std::string_view current_key_name(std::string_view name);

// What is wrong with a dotted key, or nothing.
struct UnknownKey {
    std::string_view part, parent;             // parent: empty at the top
    std::vector<std::string_view> candidates;  // what could stand there
};
std::optional<UnknownKey> find_unknown_part(std::string_view dotted_key);
std::vector<std::string_view> public_key_names();  // the 53 that do something

std::optional<std::string_view> placed_tool(std::string_view key);     // of tool_placement.<tool>
std::optional<std::string_view> shortcut_chord(std::string_view key);  // of shortcuts.<chord>

}  // namespace zelk::config
