#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/connections.h"

namespace zelk::json {
class Value;
}

namespace zelk::config {

// What a connection's error asks for ("base_url is an http or https URL with …"), without a full stop; empty
// for an error of something else. A mod has other programs than the settings.
std::string_view connection_error_text(std::string_view error, bool of_mod = false);

// Where in the file a value stands. Lives on the stack beside the reader, each level pointing to its parent.
struct ConfigPath {
    const ConfigPath* parent{};
    std::string_view name;
    bool of_mod{};             // of the first one
    std::string text() const;  // local.headers."my header", at most eight levels
};
// The error with the place and its explanation: "local.base_url: base_url uses https, or …".
std::unexpected<Error> fail_at(const ConfigPath& path, std::string_view error);

Result<void> check_connection_name(
    std::string_view name);                        // LimitExceeded, InvalidProviderId, ReservedProviderId
Result<void> check_model_id(std::string_view id);  // LimitExceeded, InvalidModelId
bool is_reserved_header(std::string_view name);    // one that a request sets itself
bool is_header_name(std::string_view name);

// The entry of one connection, or all that `providers` holds. The text of an error begins with the
// connection's name. An entry that has become a built-in provider's name is left out with a warning.
Result<Connection> parse_connection(std::string_view id, const json::Value& entry,
                                    std::shared_ptr<const mods::Mod> mod = {});
// The program as it is started: one of a mod may lie beside its mod.json, "bin/token". InvalidProgram,
// PathTooLong.
Result<std::string> resolve_program(std::string_view program, std::string_view mod_folder);
struct ParsedConnections {
    std::vector<Connection> connections;
    std::vector<std::string> warnings;
};
Result<ParsedConnections> parse_connections(const json::Value& providers);

// The description of one model; an empty id stands for the connection's defaults.
Result<ModelMetadata> parse_model_metadata(std::string_view model, Protocol protocol,
                                           const json::Value& value, const ConfigPath& path);

}  // namespace zelk::config
