/*
 * Collects the servers that mods declare and merges them into the set that is already there. Each
 * mod's entries are read and then settled, which checks names and variable references and ties a
 * local program to the mod's folder; one fault drops all of that mod's servers and is reported as
 * a problem. Only when all mods are read are names compared, because a clash shows only then.
 * References to variables are checked here, not replaced.
 */
#include "engine/extensions/mcp/config/mod_servers.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/config/connection_checks.h"
#include "engine/config/mods/installed.h"

namespace zelk::extensions::mcp {
namespace {

using Kind = ConfigProblem::Kind;

// One malformed reference in the command, the environment or the plain headers is enough to refuse
// the server. The values of header_env are bare variable names that were checked on reading, so
// they aren't searched.
bool has_good_references(const ServerConfig& server) {
    auto all_good = [](const auto& items, auto text_of) {
        return std::ranges::all_of(items,
                                   [&](const auto& item) { return variables_in(text_of(item)).has_value(); });
    };
    const auto value = [](const NameValue& pair) { return pair.value; };
    return all_good(server.command, [](const std::string& word) { return word; }) &&
           all_good(server.environment, value) && all_good(server.headers, value);
}

// No value means success. A remote server is done once it has its mod's name; only a local one
// needs a program and a folder.
std::optional<EntryFault> settle(ServerConfig& server, const config::mods::Mod& mod) {
    if (server.name.empty()) return EntryFault::empty_name;
    if (!is_printable_name(server.name)) return EntryFault::name;
    if (!has_good_references(server)) return EntryFault::variable;
    server.mod = mod.name;
    if (server.transport != Transport::stdio) return {};
    // There is a first word: read_command refuses an empty command.
    auto program = config::resolve_program(server.command.at(0), mod.folder);
    if (!program)
        return program.error() == "PathTooLong" ? EntryFault::program_too_long : EntryFault::program_outside;
    server.command[0] = *std::move(program);
    server.folder = mod.folder;
    return {};
}

}  // namespace

std::expected<std::vector<ServerConfig>, ModServerFault> servers_of(const config::mods::Mod& mod) {
    std::vector<ServerConfig> servers;
    for (auto [name, entry] : mod.manifest.servers().members()) {
        auto server = read_server_entry(name, entry, Source::mod, Approval::approved);
        if (!server) return std::unexpected(ModServerFault{std::string(name), server.error()});
        servers.push_back(*std::move(server));
    }
    // A second pass, so a fault in reading a later entry is reported before a fault in settling an
    // earlier one.
    for (ServerConfig& server : servers)
        if (auto fault = settle(server, mod)) return std::unexpected(ModServerFault{server.name, *fault});
    return servers;
}

void add_mod_servers(const config::mods::ModSet& mods, ServerSet& set) {
    std::vector<ServerConfig> theirs;
    for (const config::mods::ModRef& mod : mods.mods) {
        auto servers = servers_of(*mod);
        if (servers)
            std::ranges::move(*servers, std::back_inserter(theirs));
        else
            set.problems.push_back({.kind = Kind::invalid_entry,
                                    .source = Source::mod,
                                    .server = servers.error().server,
                                    .mod = mod->name,
                                    .fault = servers.error().fault});
    }
    // The names that are decided: first those in the set, which is why they win, then each one
    // handled below.
    std::vector<std::string> settled;
    for (const ServerConfig& server : set.servers) settled.push_back(server.name);
    for (size_t i = 0; i < theirs.size(); ++i) {
        const std::string name = theirs[i].name;
        if (contains(settled, name)) continue;
        settled.push_back(name);
        std::vector<std::string> claimed_by;
        // An earlier server of this name would have settled it, so the search can start at i and
        // doesn't meet elements that were moved away.
        for (size_t j = i; j < theirs.size(); ++j)
            if (theirs[j].name == name) claimed_by.push_back(theirs[j].mod);
        // If two mods, "a" and "b", both declare "db", neither server is added, and the problem
        // lists "a, b".
        if (claimed_by.size() == 1)
            set.servers.push_back(std::move(theirs[i]));
        else
            set.problems.push_back({.kind = Kind::mod_clash,
                                    .source = Source::mod,
                                    .server = name,
                                    .variable = join(claimed_by, ", ")});
    }
}

// A text without references gives an empty list, which isn't the same as nothing.
std::optional<std::vector<std::string>> variables_in(std::string_view text) {
    std::vector<std::string> names;
    for (size_t at = 0; (at = text.find("${", at)) != std::string_view::npos;) {
        if (at > 0 && text[at - 1] == '$') {  // "$${" stands for "${"
            at += 2;
            continue;
        }
        const size_t close = text.find('}', at);
        if (close == std::string_view::npos) return std::nullopt;
        // The first closing brace ends the reference: "${PORT:-80}" has the inner part "PORT:-80"
        // and the name "PORT". Without ":-" the whole inner part is the name.
        const std::string_view inner = text.substr(at + 2, close - at - 2),
                               name = inner.substr(0, inner.find(":-"));
        if (!is_variable_name(name)) return std::nullopt;
        names.emplace_back(name);
        at = close + 1;
    }
    return names;
}

}  // namespace zelk::extensions::mcp
