#include "engine/server/session_params.h"

#include <sys/stat.h>

#include <cstdlib>
#include <memory>
#include <set>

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

Read<SessionFolder> read_folder(json::Value params, const std::string& usual) {
    json::Value cwd = params["cwd"];
    if (!cwd || cwd.is(json::Kind::null)) return SessionFolder{usual, {}};
    if (!cwd.is(json::Kind::string)) return invalid("cwd must be a string");
    const std::string path(cwd.text());
    if (!path.starts_with('/') || path.contains('\0')) return invalid("cwd must be an absolute path");
    std::unique_ptr<char, decltype(&std::free)> real(::realpath(path.c_str(), nullptr), &std::free);
    struct stat status;
    if (!real || ::stat(real.get(), &status) != 0 || !S_ISDIR(status.st_mode))
        return SessionFolder{usual, path};
    return SessionFolder{real.get(), {}};
}

Read<void> check_hooks(json::Value params) {
    auto refused = [] { return std::unexpected<rpc::ErrorBody>(errors::invalid_hooks); };
    if (!params) return {};
    if (!params.is(json::Kind::object)) return refused();
    json::Value hooks = params["hooks"];
    if (!hooks) hooks = zelk_meta(params, "hooks");
    json::Value capture = hooks["captureContent"];
    if ((hooks && !hooks.is(json::Kind::object)) || (capture && !capture.is(json::Kind::boolean)))
        return refused();
    return {};
}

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
        if (!std::exchange(first, false)) text += "\n\n";
        text += block["text"].text();
        if (text.size() > kMostPromptBytes) return invalid("systemPrompt exceeds the 64 KiB limit");
    }
    if (trim(text).empty()) return invalid("systemPrompt text cannot be empty");
    if (!is_utf8(text) || text.contains('\0'))
        return invalid("systemPrompt text must be valid UTF-8 without NUL bytes");
    return text;
}

Read<bool> names_mcp_servers(json::Value params) {
    if (!params) return std::unexpected<rpc::ErrorBody>(errors::missing_params);
    json::Value servers = params["mcpServers"];
    if (!servers) return false;
    if (!servers.is(json::Kind::array)) return invalid("mcpServers must be an array");
    std::set<std::string_view> names;
    for (json::Value server : servers.items()) {
        if (!server.is(json::Kind::object)) return invalid("Each mcpServers entry must be an object");
        if (!server["name"]) return invalid("Each MCP server requires name");
        std::string_view name = server["name"].text();
        if (name.empty()) return invalid("MCP server name must be a non-empty string");
        if (!names.insert(name).second)
            return invalid("MCP server names must be unique: " + std::string(name) +
                           " appears more than once");
    }
    return !names.empty();
}

}  // namespace zelk::server
