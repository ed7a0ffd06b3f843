#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/mcp/config/config_files.h"

namespace zelk::config::mods {
struct Mod;
struct ModSet;
}  // namespace zelk::config::mods

namespace zelk::extensions::mcp {

struct ModServerFault {
    std::string server;
    EntryFault fault{};
};
// The servers that a mod declares, all of them or, with a fault, none. They work in its folder, where their
// programs may lie.
std::expected<std::vector<ServerConfig>, ModServerFault> servers_of(const config::mods::Mod& mod);

// Adds those of all mods to the user's, which win. A name that two mods claim is nobody's.
void add_mod_servers(const config::mods::ModSet& mods, ServerSet& set);

// The variables that "${NAME}" and "${NAME:-default}" stand for, as they come. Nothing: one isn't well
// formed.
std::optional<std::vector<std::string>> variables_in(std::string_view text);

}  // namespace zelk::extensions::mcp
