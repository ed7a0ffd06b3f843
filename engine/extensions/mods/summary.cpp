/*
 * Describes in indented lines what a mod brings, and compares two versions of a mod to say why a
 * person should be asked before an update. Connections and servers first become summaries, plain
 * values without the mod's own folder in their commands, and the add functions print those.
 * describe writes a heading with the source and appends describe_parts; describe_new prints names
 * through the same add_names, after taking out the ones that were there before. reasons_to_ask
 * compares connections by their summaries, but servers by their full configs through differs.
 */
#include "engine/extensions/mods/summary.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <iterator>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "engine/config/connections.h"
#include "engine/extensions/mcp/config/mod_servers.h"

namespace zelk::extensions::mods {
namespace {

using config::mods::Contents;

// The limit on rows holds for names of skills, profiles and themes. Connections and servers are
// printed in full, so a command or an address doesn't vanish behind "and 3 more".
constexpr size_t kMostRows = 32, kNameBytes = 128, kTextBytes = 1024;

std::string name_text(std::string_view name) { return short_line(name, kNameBytes); }
std::string long_text(std::string_view text) { return short_line(text, kTextBytes); }

// A version's own folder says nothing to people, and differs in the next one.
std::vector<std::string> without_folder(std::vector<std::string> command, const std::string& folder) {
    // The slash at the end makes the match stop at a whole folder name: with the folder
    // "/m/git-1", "/m/git-1/bin/login" becomes "bin/login", while "/m/git-12/login" stays as it
    // is.
    const std::string start = std::string(without_trailing_slashes(folder)) + "/";
    // Only the program, the first word, is shortened. It must be longer than the start, or nothing
    // would be left of it.
    if (!command.empty() && !folder.empty() && command[0].size() > start.size() &&
        command[0].starts_with(start))
        command[0].erase(0, start.size());
    return command;
}

void add(std::string& out, const auto&... parts) { (out.append(parts), ...); }
void add_count(std::string& out, std::string_view label, size_t count) {
    // The label is padded to 13 columns, which lines the counts up with the values that describe
    // writes after "source" and "description". The longest label here, "new profiles", has 12
    // letters and so keeps a space.
    out += fmt::format("  {:<13}{}\n", label, count);
}
void add_rest(std::string& out, size_t all, size_t shown) {
    if (all > shown) out += fmt::format("    and {} more\n", all - shown);
}

// add_names chooses between these two by the type of the item: a plain name, or a profile that may
// need a remark.
std::string line_of(const std::string& name) { return name_text(name); }
std::string line_of(const Contents::Profile& profile) {
    return name_text(profile.name) +
           (profile.sets_permission_mode ? "  (zelk ignores its permission_mode)" : "");
}

template <typename Item>
void add_names(std::string& out, std::string_view label, const Contents::Named<Item>& names) {
    // names.more counts items that exist but aren't listed. With 40 listed and 5 more, the count
    // says 45, 32 rows follow, and the last line says "and 13 more".
    const size_t all = names.listed.size() + names.more, shown = std::min(names.listed.size(), kMostRows);
    if (!all) return;
    add_count(out, label, all);
    for (size_t i = 0; i < shown; ++i) add(out, "    ", line_of(names.listed[i]), "\n");
    add_rest(out, all, shown);
}

void add_connections(std::string& out, const std::vector<ConnectionSummary>& connections) {
    if (connections.empty()) return;
    add_count(out, "providers", connections.size());
    for (const ConnectionSummary& connection : connections) {
        add(out, "    ", name_text(connection.name), "  ", connection.protocol, "  ",
            whole_line(connection.base_url), "\n");
        // The summary has a command only if the connection signs in with one, so this line appears
        // just for those.
        if (!connection.command.empty()) {
            out += "      runs";
            for (const std::string& word : connection.command) add(out, " ", whole_line(word));
            out += "\n";
        }
        // Shows the name of the variable, as in "sends $TOKEN in header Authorization", not what
        // it holds.
        for (const auto& header : connection.headers)
            add(out, "      sends $", whole_line(header.variable), " in header ", whole_line(header.name),
                "\n");
    }
}

void add_servers(std::string& out, const std::vector<ServerSummary>& servers) {
    if (servers.empty()) return;
    add_count(out, "mcp", servers.size());
    for (const ServerSummary& server : servers) {  // a manifest has 32 at most
        add(out, "    ", name_text(server.name), "  ", server.transport, " ");
        for (const std::string& word : server.command) add(out, " ", whole_line(word));
        // A server without a command is reached by its address, which takes the command's place on
        // the line.
        if (server.command.empty()) add(out, " ", whole_line(server.url));
        out += "\n";
        for (const std::string& variable : server.environment)
            add(out, "      with ", whole_line(variable), "\n");
        // Makes one line such as "uses $A, $B". The line is closed after the loop, and only if
        // there was a variable to open it.
        for (size_t i = 0; i < server.variables.size(); ++i)
            add(out, i ? ", $" : "      uses $", whole_line(server.variables[i]));
        if (!server.variables.empty()) out += "\n";
        // A header without a variable has its value in the manifest, which is printed; otherwise
        // the line names the variable from which the value comes.
        for (const auto& header : server.headers)
            add(out, "      header ", whole_line(header.name),
                header.variable.empty() ? ": " + whole_line(header.value)
                                        : " from $" + whole_line(header.variable),
                "\n");
    }
}

// Whether a server would run something else, or speak with somebody else. How long it may take doesn't count.
bool differs(const mcp::ServerConfig& a, const mcp::ServerConfig& b) {
    // Names aren't compared, since the caller has already paired the servers by name. Commands are
    // compared without their folders: each version has its own, and with it an update that changes
    // nothing else would count as a change.
    return a.transport != b.transport || a.url != b.url || a.environment != b.environment ||
           a.headers != b.headers || a.header_env != b.header_env ||
           a.bearer_token_env != b.bearer_token_env || a.oauth != b.oauth ||
           without_folder(a.command, a.folder) != without_folder(b.command, b.folder);
}

}  // namespace

std::string shown_source(std::string_view source) { return redact_secrets(source); }

std::vector<ConnectionSummary> summaries(const std::vector<config::Connection>& connections) {
    using Auth = config::Connection::Auth;
    std::vector<ConnectionSummary> all;
    for (const config::Connection& connection : connections) {
        ConnectionSummary& summary = all.emplace_back();
        summary.name = connection.id;
        summary.protocol = config::protocol_word(connection.protocol);
        summary.base_url = connection.base_url;
        // Copied only for this kind of sign-in, because add_connections and reasons_to_ask take a
        // command that isn't empty to mean that a program runs. A connection that no mod brought
        // has no folder to take off.
        if (connection.auth == Auth::command)
            summary.command =
                without_folder(connection.command, connection.mod ? connection.mod->folder : "");
        // A bearer token is listed as the header in which it travels, so it's printed and compared
        // like the others, and another token variable counts as a change in what is sent.
        if (connection.auth == Auth::bearer)
            summary.headers.push_back({connection.token_variable, "Authorization"});
        for (const auto& header : connection.headers)
            summary.headers.push_back({header.variable, header.name});
    }
    return all;
}

std::vector<ServerSummary> summaries(const std::vector<mcp::ServerConfig>& servers) {
    using mcp::Transport;
    std::vector<ServerSummary> all;
    for (const mcp::ServerConfig& server : servers) {
        ServerSummary& summary = all.emplace_back();
        summary.name = server.name;
        summary.transport = server.transport == Transport::stdio  ? "stdio"
                            : server.transport == Transport::http ? "http"
                                                                  : "sse";
        summary.command = without_folder(server.command, server.folder);
        summary.url = server.url;
        // Keeps the order of first use and names a variable once, however many places use it.
        // Empty names are dropped here, so the callers below needn't check.
        auto uses = [&](const std::string& variable) {
            if (!variable.empty() && !contains(summary.variables, variable))
                summary.variables.push_back(variable);
        };
        auto uses_all_in = [&](std::string_view text) {
            // Text that variables_in can't read adds no variables, and the text itself is still
            // shown.
            for (const std::string& variable : mcp::variables_in(text).value_or(std::vector<std::string>()))
                uses(variable);
        };
        for (const std::string& word : summary.command) uses_all_in(word);
        for (const mcp::NameValue& pair : server.environment) {
            uses_all_in(pair.value);
            summary.environment.push_back(pair.name + "=" + pair.value);
        }
        for (const mcp::NameValue& header : server.headers) {
            uses_all_in(header.value);
            // The empty variable in the middle marks a value that stands in the manifest itself.
            summary.headers.push_back({header.name, {}, header.value});
        }
        // Here the value of the pair is the name of a variable, so it goes both into the list of
        // variables and into the header's row.
        for (const mcp::NameValue& header : server.header_env) {
            uses(header.value);
            summary.headers.push_back({header.name, header.value});
        }
        // The token's variable and the client secret's are listed among the variables, without a
        // header row of their own.
        uses(server.bearer_token_env);
        if (server.oauth) uses(server.oauth->client_secret_env);
    }
    return all;
}

std::string describe_parts(const ModParts& parts) {
    std::string out;
    add_connections(out, summaries(parts.connections));
    add_names(out, "skills", parts.contents.skills);
    add_names(out, "profiles", parts.contents.profiles);
    add_names(out, "themes", parts.contents.themes);
    add_servers(out, summaries(parts.servers));
    return out;
}

std::string describe_new(const Contents& before, Contents after) {
    const auto leave_new = [](auto& now, const auto& then, auto name) {
        // Names are compared, not whole items: a profile that was there before isn't new because
        // its permission_mode changed.
        std::erase_if(now.listed,
                      [&](const auto& item) { return contains(then.listed, std::invoke(name, item), name); });
        // Items that aren't listed have no names to compare, so only the growth of their number
        // counts: 5 before and 8 now leaves 3. The minimum keeps 8 before and 5 now at 0 instead
        // of wrapping around.
        now.more -= std::min(now.more, then.more);
    };
    leave_new(after.skills, before.skills, std::identity());
    leave_new(after.profiles, before.profiles, &Contents::Profile::name);
    std::string out;
    add_names(out, "new skills", after.skills);
    add_names(out, "new profiles", after.profiles);
    return out;
}

std::string describe(const ModParts& parts, const config::mods::SourceRecord& source) {
    const config::mods::Manifest& manifest = parts.mod->manifest;
    std::string out = fmt::format("Mod: {} ({})\n  source       {}\n", name_text(manifest.name),
                                  short_line(manifest.version, 64), long_text(shown_source(source.source)));
    if (source.commit) add(out, "  commit       ", short_line(*source.commit, 64), "\n");
    if (!trim(manifest.description).empty())
        add(out, "  description  ", short_line(manifest.description, 512), "\n");
    return out + describe_parts(parts);
}

std::vector<std::string_view> reasons_to_ask(const ModParts& before, const ModParts& after, bool same_files) {
    bool command = false, server = false, sends = false, runs = false;
    const auto old_connections = summaries(before.connections),
               new_connections = summaries(after.connections);
    for (const ConnectionSummary& now : new_connections) {
        // Connections are paired by name, so one that was renamed counts as new.
        auto was = std::ranges::find(old_connections, now.name, &ConnectionSummary::name);
        const bool is_new = was == old_connections.end();
        // is_new must come first: for a new connection there is no older one behind the iterator,
        // and the rest of the condition would read past the end. A header that was dropped is no
        // reason, since only the headers of the new version are looked up.
        sends |= is_new || was->base_url != now.base_url ||
                 std::ranges::any_of(now.headers,
                                     [&](const auto& header) { return !contains(was->headers, header); });
        // A command that went away gives no reason; one that is new or reads differently does.
        command |= !now.command.empty() && (is_new || was->command != now.command);
        runs |= !now.command.empty();
    }
    for (const mcp::ServerConfig& now : after.servers) {
        auto was = std::ranges::find(before.servers, now.name, &mcp::ServerConfig::name);
        server |= was == before.servers.end() || differs(*was, now);
        // A stdio server is a program on this machine, so it counts as one even if its config is
        // unchanged.
        runs |= now.transport == mcp::Transport::stdio;
    }
    std::vector<std::string_view> reasons;
    if (command) reasons.push_back("This update adds or changes a sign-in command.");
    if (server) reasons.push_back("This update adds or changes an MCP server.");
    // The command may read "bin/login" in both versions while the file behind it differs, so equal
    // commands aren't enough and same_files decides.
    if (runs && !same_files) reasons.push_back("This update changes the files of a mod that runs a program.");
    if (sends) reasons.push_back("This update changes what the mod sends, or where it sends it.");
    // The views point to string literals, so the list may outlive both versions of the mod.
    return reasons;
}

}  // namespace zelk::extensions::mods
