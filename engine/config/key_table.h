#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::json {
class Value;
}

// Every key that may stand in settings.json, in a workspace's entry there, or in .zelk.json. Reader, writer,
// running sessions, `zelk config`, the JSON schema and the doctor share this table: a setting is a row here
// and a member of Settings.
namespace zelk::config {

struct Settings;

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

// Where a key's value stands in the record.
enum class Reading { taken, ignored, wrong_type, wrong_value };
struct Member {
    void (*take)(Settings& to, const Settings& from) = nullptr;
    bool (*same)(const Settings& a, const Settings& b) = nullptr;  // null: it is changed in the files only
    std::string (*show)(const Settings&) = nullptr;  // as JSON; empty: nothing is set. Null: ask its file
    Reading (*read)(Settings&, const json::Value&) = nullptr;  // null: it has a reader of its own
    std::string_view wrong_type{}, wrong_value{};              // the errors of a file
    int64_t least{}, most{};                                   // of a number
};

struct Switch {
    std::string_view key, description;  // "sound.max"
    uint8_t flags{};
    Member member{};
    std::string_view kept_as{};

    std::string_view name() const { return key.substr(key.find('.') + 1); }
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
    kPreference = 64,    // `zelk config set` and `unset` change it
    kForAll = 128        // set by the user, it no longer has another value in workspaces
};

struct SettingsKey {
    std::string_view name;
    KeyKind kind{};
    uint8_t flags{};
    std::string_view description;
    std::span<const Switch> switches{};
    std::string_view hidden_switch{}, older_switch{};  // accepted, but in no schema
    std::span<const std::string_view> words{};         // what a string may be
    size_t max_items{};                                // 0: no limit
    std::string_view replaced_by{};                    // the dotted key that holds this value now
    std::string_view successor{};                      // the newer name of this object
    std::span<const ObjectProperty> properties{};      // all are required
    Member member{};                                   // of a group: only the error for what is no object
    std::string_view kept_as{};  // the copy of a file whose workspaces lose their value; empty: none
    std::string_view instead{};  // how it is changed, where `zelk config set` doesn't; "@": the file

    bool is(KeyFlags flag) const { return flags & flag; }
    bool has_switch(std::string_view switch_name) const;  // hidden ones too
    bool no_longer_used() const { return kind == KeyKind::none; }
};

std::span<const SettingsKey> settings_keys();  // in alphabetical order but for later renamings
const SettingsKey* find_settings_key(std::string_view name);

// Each value that stands in the record, under its dotted key.
struct Setting {
    std::string_view key;
    const SettingsKey* row{};  // its own, or its group's
    const Member* member{};
    uint8_t flags{};
    std::string_view kept_as;

    bool is(KeyFlags flag) const { return flags & flag; }
    bool is_switch() const { return row->kind == KeyKind::boolean || row->kind == KeyKind::switch_group; }
};
std::span<const Setting> all_settings();
const Setting* find_setting(std::string_view dotted_key);

// "statusLine.context" is "status_line.context" now; other names come back as they are.
std::string_view current_key_name(std::string_view name);

// What is wrong with a dotted key, or nothing.
struct UnknownKey {
    std::string_view part, parent;             // parent: empty at the top
    std::vector<std::string_view> candidates;  // what could stand there
};
std::optional<UnknownKey> find_unknown_part(std::string_view dotted_key);
std::vector<std::string_view> public_key_names();  // those that do something

std::optional<std::string_view> placed_tool(std::string_view key);     // of tool_placement.<tool>
std::optional<std::string_view> shortcut_chord(std::string_view key);  // of shortcuts.<chord>

}  // namespace zelk::config
