#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/settings.h"

namespace zelk::json {
class Value;
}

// Every value that is set somewhere, with its place: what `zelk config` lists.
namespace zelk::config {

struct SettingEntry {
    std::string key;   // dotted: "sound.max", "models.gateway"
    std::string json;  // the value, compact
    Source source{};
    std::string_view variable{};  // of the environment

    std::string text() const;  // the value for people: a string without its quotes
    std::string file() const;  // "~/.zelk/settings.json"; empty for one that stands in none
};
std::string_view origin_word(Source source);  // "global", as programs read it
struct UnknownSetting {
    std::string key, parent;      // parent: empty at the top of a layer
    std::string workspace;        // of a workspace's entry
    std::string file;             // "~/.zelk/settings.json"
    std::string_view suggestion;  // empty: nothing is near

    std::string path() const { return parent.empty() ? key : parent + "." + key; }
};
struct SettingSources {
    std::vector<SettingEntry> entries;  // the last of a key is the one that counts
    std::vector<UnknownSetting> unknown;
    bool access_narrowed = false;  // others could write to the user's settings until now
};

// "unknown setting sound.mx in ~/.zelk/settings.json (did you mean sound.max?)"
std::string unknown_setting_text(const UnknownSetting& unknown);
// Those of one file, with the entries of all workspaces.
std::vector<UnknownSetting> find_unknown_settings(const json::Value& root, bool in_project_file);

enum class SettingScope { all, global, workspace };  // global: the user's own; workspace: only its entry

// Reads the files anew. Unlike a load it stops at a file that can't be read: the error's text is the file's
// name for people.
Result<SettingSources> find_setting_sources(const std::string& workspace, SettingScope scope);
// Why not, behind the file's name: "isn't valid JSON".
std::string_view unreadable_reason(const Error& error);

}  // namespace zelk::config
