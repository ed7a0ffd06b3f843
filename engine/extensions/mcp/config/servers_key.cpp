/*
 * Searches the members of a config root for an object whose key, stripped to letters and digits
 * and lowercased, reads like a servers key without being one of the two exact ones. A key counts
 * only when a member of its object looks like a server entry. One search is bounded and gives no
 * result when it can't look at enough; the other has no such bounds and can ask for one server by
 * name. Either gives a shortened copy of the key, which describe words for the user.
 */
#include "engine/extensions/mcp/config/servers_key.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kMostMembers = 64, kMostKeyBytes = 128, kMostFoldedBytes = 32, kShownKeyBytes = 160;

bool is_spelling(std::string_view key) {
    std::string folded;
    for (char c : key) {
        // Separators drop out and case is folded below, so "MCP_Servers" becomes "mcpservers". The
        // exact "mcpServers" would match too, which is why callers pass over it first.
        if (!is_letter_or_digit(static_cast<unsigned char>(c))) continue;
        // The longest spelling in the list has 27 letters, so stopping at 32 loses no match.
        if (folded.size() == kMostFoldedBytes) return false;
        folded += c;
    }
    return is_one_of(lower_ascii(folded), {"mcpserver", "mcpservers", "modelcontextprotocol", "servers",
                                           "modelcontextprotocolserver", "modelcontextprotocolservers"});
}

bool looks_like_server(json::Value entry) {
    return entry["command"].string() || entry["command"].is(json::Kind::array) || entry["url"].string() ||
           is_one_of(entry["type"].text(), {"local", "stdio", "http", "streamable-http", "sse"});
}

bool is_servers_key(std::string_view key) { return key == "mcp" || key == "mcpServers"; }

MisspelledKey described(json::Value root, std::string_view key) {
    return {std::string(utf8_prefix(key, kMostKeyBytes)), key.size() > kMostKeyBytes,
            static_cast<bool>(root["mcp"])};
}

}  // namespace

std::optional<MisspelledKey> find_misspelled_servers_key(json::Value root) {
    if (root.size() > kMostMembers) return std::nullopt;
    std::optional<MisspelledKey> found;
    for (auto [key, value] : root.members()) {
        if (is_servers_key(key) || !value.is(json::Kind::object)) continue;
        const bool too_long = key.size() > kMostKeyBytes;
        if (!too_long && !is_spelling(key)) continue;
        size_t looked_at = 0;
        bool server = false;
        for (auto member : value.members()) {
            // A found server ends the walk; without one, 64 members are examined and the 65th
            // breaks off.
            if (server || looked_at++ == kMostMembers) break;
            server = looks_like_server(member.value);
        }
        // A key over 128 bytes isn't compared with the spellings, so a server in it, or more than
        // 64 members, leaves the question open. A key that is spelled alike is open only if its
        // first 64 members held no server and there are more. An open question discards even a key
        // found earlier.
        if (too_long ? server || value.size() > kMostMembers : !server && value.size() > kMostMembers)
            return std::nullopt;
        // The first find is kept, but the loop goes on because a later key can still void the
        // result.
        if (server && !found) found = described(root, key);
    }
    return found;
}

std::optional<MisspelledKey> find_server_under_misspelled_key(json::Value root, std::string_view server) {
    for (auto [key, value] : root.members()) {
        if (is_servers_key(key) || !value.is(json::Kind::object) || !is_spelling(key)) continue;
        bool found = !server.empty() && looks_like_server(value[server]);
        if (server.empty())
            for (auto member : value.members()) found = found || looks_like_server(member.value);
        if (found) return described(root, key);
    }
    return std::nullopt;
}

std::string describe(const MisspelledKey& key) {
    const std::string shown = cut_end(key.text, kShownKeyBytes);
    const std::string_view target = key.has_mcp ? "mcp" : "mcpServers";
    if (key.cut || shown.size() < key.text.size())
        return fmt::format(
            "the key that starts with \"{}\" looks like a misspelling of \"{}\", so zelk doesn't "
            "read it. Move its servers into \"{}\", then delete that key",
            shown, target, target);
    return fmt::format(
        "the key \"{}\" looks like a misspelling of \"{}\", so zelk doesn't read it. Move its "
        "servers into \"{}\", then delete \"{}\"",
        shown, target, target, shown);
}

}  // namespace zelk::extensions::mcp
