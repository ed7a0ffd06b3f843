#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/mcp_choices.h"
#include "engine/extensions/mcp/config/server_entry.h"
#include "engine/extensions/mcp/config/servers_key.h"

namespace zelk::config::mods {
struct ModSet;
}

// All servers that apply to a folder. One bad entry never hides the good ones: it becomes a problem, which
// config_words.h tells in a sentence.
namespace zelk::extensions::mcp {

constexpr size_t kMostConfigBytes = 1 << 20;

struct ConfigProblem {
    enum class Kind : uint8_t {
        invalid_json,
        root_must_be_object,
        servers_must_be_object,
        invalid_entry,
        missing_environment_variable,
        environment_expansion_limit_exceeded,
        approved_rejected_overlap,
        ignored_alias,
        ignored_key,
        misspelled_key,
        mod_clash,
    } kind{};
    Source source{};  // where it stands
    std::string server, mod;
    std::string variable;              // that isn't set; of a clash the mods; of an ignored key that key
    std::string_view field;            // where the variable was met: "command", "argument"…
    std::optional<EntryFault> fault;   // of an invalid entry
    std::string_view file_fault = {};  // of a file that can't be read, as words
    std::optional<MisspelledKey> key;
    std::string json_fault{};  // "line 3, column 5: a comma or } is missing"
};

struct ServerSet {
    std::vector<ServerConfig> servers;
    std::vector<ConfigProblem> problems;
};

// What configures servers, as it stands at one moment.
struct ConfigTexts {
    Result<std::optional<std::string>> user, project;    // none: there is no such file
    Result<config::McpChoices> choices;                  // the person's, about this project's servers
    std::shared_ptr<const config::mods::ModSet> mods{};  // that are switched on; null: none

    static ConfigTexts read(const std::string& workspace);
    uint64_t fingerprint() const;  // differs when any of it does
};

using Variables = std::function<const char*(const char* name)>;  // null: not set
const char* process_variable(const char* name);

// A client's servers, the user's, the mods', then the project's; the first of a name wins. A project's file
// is read only when it is known what was rejected, and only an approved server of it sees a variable. An
// error is the user's own file, which can't be read: see words_for_config_error.
Result<ServerSet> load_servers(const ConfigTexts& texts, std::vector<ServerConfig> of_client = {},
                               const Variables& variables = process_variable);

// One file's text. The user's may fail with McpConfigInvalidJson, McpConfigRootMustBeObject,
// McpConfigServersMustBeObject.
Result<ServerSet> read_user_servers(std::string text);
ServerSet read_project_servers(std::string text, const config::McpChoices& choices);

// Puts values for "${NAME}" and "${NAME:-default}" into command, arguments, environment and headers of the
// servers that may have them. One that can't be made whole leaves the set.
void expand_variables(ServerSet& set, const Variables& variables);

}  // namespace zelk::extensions::mcp
