/*
 * Reads the params of the requests that open a session and turns them into a folder, a wish for
 * records, a system prompt and a list of MCP servers. Each reader stops at the first fault and
 * answers an error body; a part that the client may leave out gets a default or comes back as
 * nullopt. The readers of one server fill a ServerConfig in place and answer a Fault, which
 * `read_mcp_servers` turns into the error.
 */
#include "engine/server/session_params.h"

#include <set>

#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/server/errors.h"
#include "engine/server/initialize.h"

namespace zelk::server {
namespace {

constexpr size_t kMostPromptBytes = 65536;

std::unexpected<rpc::ErrorBody> invalid(std::string_view sentence) {
    return std::unexpected(rpc::ErrorBody{rpc::kInvalidParams, std::string(sentence)});
}

}  // namespace

// A folder that is gone is no error here: `gone` then holds the path as asked, and the caller
// decides. A relative path is refused, as it would depend on our own working folder.
Read<SessionFolder> read_folder(json::Value params, const std::string& usual) {
    json::Value cwd = params["cwd"];
    if (!cwd || cwd.is(json::Kind::null)) return SessionFolder{usual, {}};
    if (!cwd.is(json::Kind::string)) return invalid("cwd must be a string");
    const std::string path(cwd.text());
    if (!path.starts_with('/') || path.contains('\0')) return invalid("cwd must be an absolute path");
    return folder_at(path, usual);
}

SessionFolder folder_at(const std::string& path, const std::string& usual) {
    const auto real = real_path(path);
    if (!real || !is_folder(*real)) return {usual, path};
    return {*real, {}};
}

// Three outcomes: an error, nullopt where no records were asked for, or the wish. {"hooks":{}}
// asks for records without texts; a `captureContent` that is no boolean is refused.
Read<std::optional<WantedRecords>> read_hooks(json::Value params) {
    auto refused = [] { return std::unexpected<rpc::ErrorBody>(errors::invalid_hooks); };
    if (!params) return std::nullopt;
    if (!params.is(json::Kind::object)) return refused();
    json::Value hooks = params["hooks"];
    if (!hooks) hooks = zelk_meta(params, "hooks");
    if (!hooks) return std::nullopt;
    const json::Value capture = hooks["captureContent"];
    if (!hooks.is(json::Kind::object) || (capture && !capture.boolean())) return refused();
    return WantedRecords{.with_content = capture.boolean().value_or(false)};
}

// The prompt comes either as a member or under _meta.zelk; with both it would be unclear which one
// holds. nullopt means that there is none.
Read<std::optional<std::string>> read_system_prompt(json::Value params) {
    json::Value blocks = params["systemPrompt"], in_meta = zelk_meta(params, "systemPrompt");
    if (blocks && in_meta) return invalid("Send systemPrompt or _meta.zelk.systemPrompt, not both");
    if (!blocks) blocks = in_meta;
    if (json::Value mode = params["systemPromptMode"]) {
        if (!blocks) return invalid("systemPromptMode requires systemPrompt");
        if (mode.text() != "append") return invalid("systemPromptMode supports only \"append\"");
    }
    if (!blocks) return std::nullopt;
    if (!blocks.is(json::Kind::array)) return invalid("systemPrompt must be an array of content blocks");
    if (blocks.size() == 0) return invalid("systemPrompt must contain at least one content block");
    std::string text;
    bool first = true;
    for (json::Value block : blocks.items()) {
        if (block["type"].text() != "text" || !block["text"].is(json::Kind::string))
            return invalid("systemPrompt supports text content blocks only");
        // `exchange` answers the old value, so the first block gets no blank line before it: "a"
        // and "b" become "a\n\nb".
        if (!std::exchange(first, false)) text += "\n\n";
        text += block["text"].text();
        // Checked per block, so that a huge prompt isn't joined to its end first. The blank lines
        // count: blocks of 32768 and 32767 bytes make 65537, one too many.
        if (text.size() > kMostPromptBytes) return invalid("systemPrompt exceeds the 64 KiB limit");
    }
    if (trim(text).empty()) return invalid("systemPrompt text cannot be empty");
    if (!is_utf8(text) || text.contains('\0'))
        return invalid("systemPrompt text must be valid UTF-8 without NUL bytes");
    return text;
}

// --- MCP servers ---

namespace {

using extensions::mcp::NameValue;
using extensions::mcp::ServerConfig;
using extensions::mcp::Transport;
using Fault = std::optional<std::string_view>;  // a sentence

// On a fault `into` may already hold the pairs before it; the request fails then, and the list
// goes with it. An empty value is allowed, an empty name isn't.
Fault read_pairs(json::Value list, std::vector<NameValue>& into, std::string_view fault) {
    if (!list.is(json::Kind::array)) return fault;
    for (json::Value pair : list.items()) {
        if (pair["name"].text().empty() || !pair["value"].string()) return fault;
        into.push_back({std::string(pair["name"].text()), std::string(pair["value"].text())});
    }
    return std::nullopt;
}

Fault read_child(json::Value entry, ServerConfig& server) {
    const json::Value command = entry["command"], arguments = entry["args"], environment = entry["env"];
    if (!command) return "Each stdio MCP server requires command";
    if (command.text().empty()) return "MCP server command must be a non-empty string";
    if (!command.text().starts_with('/')) return "MCP server command must be an absolute executable path";
    if (!arguments) return "Each stdio MCP server requires args";
    if (!environment) return "Each stdio MCP server requires env";
    constexpr std::string_view kArguments = "MCP server args must be an array of strings";
    if (!arguments.is(json::Kind::array)) return kArguments;
    // The executable comes first and the arguments after it, in the client's order.
    server.command.emplace_back(command.text());
    for (json::Value argument : arguments.items()) {
        if (!argument.string()) return kArguments;
        server.command.emplace_back(argument.text());
    }
    return read_pairs(environment, server.environment,
                      "MCP server env must be an array of name/value string entries");
}

Fault read_remote(json::Value entry, ServerConfig& server) {
    constexpr std::string_view kHeaders = "MCP server headers must be valid unique name/value string entries";
    if (!entry["url"]) return "Each HTTP MCP server requires url";
    server.url = entry["url"].text();
    if (server.url.empty() || !extensions::mcp::check_endpoint_url(server.url))
        return "MCP server url must be a valid HTTPS or explicit loopback HTTP endpoint";
    if (!entry["headers"]) return "Each HTTP MCP server requires headers";
    if (Fault fault = read_pairs(entry["headers"], server.headers, kHeaders)) return fault;
    // Duplicates show only once the list is complete, hence this check after the pairs.
    return extensions::mcp::check_headers(server.headers) ? Fault() : kHeaders;
}

Fault read_mcp_server(json::Value entry, ServerConfig& server) {
    constexpr size_t kMostIdBytes = 256;
    if (!entry.is(json::Kind::object)) return "Each mcpServers entry must be an object";
    if (!entry["name"]) return "Each MCP server requires name";
    server.name = entry["name"].text();
    if (server.name.empty()) return "MCP server name must be a non-empty string";
    // Both count as true unless the client says false.
    server.always_loaded = zelk_meta(entry, "alwaysLoaded").boolean().value_or(true);
    server.shared = zelk_meta(entry, "shared").boolean().value_or(true);
    const json::Value type = entry["type"];
    if (!type) return read_child(entry, server);
    // Set before the type is known to be one we take, so an "acp" server has Transport::http too;
    // `acp_type` tells it apart.
    server.transport = type.text() == "sse" ? Transport::sse : Transport::http;
    if (is_one_of(type.text(), {"http", "sse"})) return read_remote(entry, server);
    if (type.text() != "acp") return "Unsupported MCP server transport";
    const json::Value id = entry["serverId"];
    if (!id) return "Each ACP MCP server requires serverId";
    if (id.text().empty() || id.text().size() > kMostIdBytes)
        return "MCP server serverId must be a non-empty string of at most 256 bytes";
    // The serverId "s1" becomes the url "acp:s1".
    server.url = "acp:" + std::string(id.text());
    server.acp_type = true;
    return std::nullopt;
}

}  // namespace

Read<std::vector<ServerConfig>> read_mcp_servers(json::Value params) {
    if (!params) return std::unexpected<rpc::ErrorBody>(errors::missing_params);
    const json::Value list = params["mcpServers"];
    std::vector<ServerConfig> servers;
    if (!list) return servers;
    if (!list.is(json::Kind::array)) return invalid("mcpServers must be an array");
    for (json::Value entry : list.items()) {
        // The entry is filled in place; the reference holds just until the next emplace_back.
        ServerConfig& server = servers.emplace_back();
        server.source = extensions::mcp::Source::client;
        if (Fault fault = read_mcp_server(entry, server)) return invalid(*fault);
    }
    // The set keeps views into the servers' own strings, so it is filled once the list has stopped
    // growing: a vector that grows moves its strings, and views of short ones would then point at
    // freed memory.
    std::set<std::string_view> names;
    for (const ServerConfig& server : servers)
        if (!names.insert(server.name).second)
            return invalid("MCP server names must be unique: " + server.name + " appears more than once");
    return servers;
}

}  // namespace zelk::server
