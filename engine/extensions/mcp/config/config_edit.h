#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"
#include "engine/extensions/mcp/config/server_entry.h"
#include "engine/extensions/mcp/config/servers_key.h"

// Changes `mcp.json` and a project's `.mcp.json`, for `zelk mcp add` and `remove`. Edits of all processes
// come one after the other, and what the author wrote elsewhere in the file stays as it is.
namespace zelk::extensions::mcp {

struct ConfigFile {
    std::string path;
    bool project{};
};
ConfigFile user_config_file();
ConfigFile project_config_file(const std::string& workspace);

struct NewServer {
    std::string name;
    std::string url;                   // empty: a command
    std::vector<std::string> command;  // with its arguments
    std::vector<NameValue> headers, environment;
};

// Nothing was written: the entry would not load, or the user's file has servers where none are read.
using Refusal = std::variant<EntryFault, MisspelledKey>;
std::string words_for(const Refusal& refusal);

// Nothing when it stands in the file now. The errors have their words in config_words.h: LockBusy,
// Unreadable, TooDeep, NotAnObject, BothKeys, Exists, Linked, StreamTooLong…
Result<std::optional<Refusal>> add_server(const ConfigFile& file, const NewServer& server);

struct Removed {
    std::string url;  // of the entry: a sign-in may be saved for it
    std::optional<Refusal> refusal;
};
Result<Removed> remove_server(const ConfigFile& file, std::string_view name);

Result<bool> has_server(const ConfigFile& file, std::string_view name);

// For a name that stands in the user's file where zelk doesn't read it.
std::optional<MisspelledKey> find_misplaced_server(std::string_view name);

}  // namespace zelk::extensions::mcp
