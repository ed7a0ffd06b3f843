/*
 * Gives each tool a name of at most 64 bytes by which it can be called, and finds its server and
 * tool again from that name. name() takes the readable form where that is unambiguous, and else a
 * shortened one that ends in part of a hash. Two maps under one mutex belong together: names_
 * holds the latest name of a tool, owners_ whose each name is. Nothing is removed from owners_, so
 * a name once given out can't pass to another tool.
 */
#include "engine/extensions/mcp/catalog/tool_names.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/hex.h"

namespace zelk::extensions::mcp {
namespace {

constexpr std::string_view kStart = "mcp_";
constexpr size_t kMostToolNameBytes = 64, kMostNames = 65'536, kKeptBytes = 47, kHashDigits = 16;

bool is_plain(char c) { return is_letter_or_digit(static_cast<unsigned char>(c)) || c == '-' || c == '_'; }

std::string sanitized(std::string_view name, std::string_view if_empty) {
    std::string text(name.empty() ? if_empty : name);
    std::ranges::replace_if(text, [](char c) { return !is_plain(c); }, '_');
    return text;
}

// The length in front keeps pairs apart that would else run together: "ab" and "c" give "2:abc",
// "a" and "bc" give "1:abc". It is both the key of names_ and what is hashed.
std::string identity(std::string_view server, std::string_view tool) {
    return std::to_string(server.size()) + ":" + std::string(server) + std::string(tool);
}

// "mcp_…_" and sixteen digits.
bool is_hashed(std::string_view name) {
    if (!name.starts_with(kStart) || name.size() > kMostToolNameBytes ||
        name.size() < kStart.size() + 1 + kHashDigits)
        return false;
    return name[name.size() - kHashDigits - 1] == '_' &&
           is_hex(name.substr(name.size() - kHashDigits), kHashDigits);
}

// Whether "mcp_ONE_tool" could be read as a tool of the other.
bool ambiguous(std::string_view one, std::string_view other) {
    const std::string a = sanitized(one, "server"), b = sanitized(other, "server");
    const std::string &shorter = a.size() <= b.size() ? a : b, &longer = a.size() <= b.size() ? b : a;
    // "git" and "git_hub" are ambiguous, as "mcp_git_hub_x" could be "hub_x" of the one or "x" of
    // the other. "git" and "github" aren't, since no "_" follows. Servers that become equal once
    // sanitized, as "a.b" and "a_b", are.
    return longer.starts_with(shorter) && (longer.size() == shorter.size() || longer[shorter.size()] == '_');
}

}  // namespace

std::string plain_tool_name(std::string_view server, std::string_view tool) {
    return std::string(kStart) + sanitized(server, "server") + "_" + sanitized(tool, "tool");
}

bool may_belong_to(std::string_view name, std::string_view server) {
    const std::string clean = sanitized(server, "server");
    if (name.starts_with(std::string(kStart) + clean + "_")) return true;
    if (!is_hashed(name)) return false;
    name.remove_prefix(kStart.size());
    // What stands before the hash is the start of server and tool, and may end within a long
    // server's name; so either text may be the start of the other. A yes means only that it's
    // possible: several servers can match.
    const std::string_view visible = name.substr(0, name.size() - std::min(name.size(), kHashDigits + 1));
    return clean.starts_with(visible) || visible.starts_with(clean + "_");
}

Result<std::string> ToolNames::name(std::string_view server, std::string_view tool,
                                    const std::vector<std::string>& servers,
                                    const std::function<bool(std::string_view)>& reserved) {
    const std::string key = identity(server, tool), plain = plain_tool_name(server, tool);
    const bool clean = !server.empty() && !tool.empty() && std::ranges::all_of(server, is_plain) &&
                       std::ranges::all_of(tool, is_plain);
    // A plain name that looks like a hashed one isn't used, so the two forms stay apart.
    const bool usable = clean && plain.size() <= kMostToolNameBytes && !is_hashed(plain) &&
                        !reserved(plain) && std::ranges::none_of(servers, [&](const std::string& other) {
                            return other != server && ambiguous(server, other);
                        });
    // 47 bytes, "_" and 16 digits make exactly the 64 that are allowed.
    const std::string name =
        usable ? plain : plain.substr(0, kKeptBytes) + "_" + hex(sha256(key)).substr(0, kHashDigits);

    std::lock_guard lock(mutex_);
    auto known = names_.find(key);
    // The name may have changed since, for instance because an ambiguous server was added. Then
    // the new one is entered below, and the old one still leads to its owner.
    if (known != names_.end() && known->second == name) return name;
    // This runs while the mutex is held, so `reserved` must not call back into this object.
    if (reserved(name)) return fail("McpToolNameTaken");
    auto owner = owners_.find(name);
    if (owner != owners_.end() && identity(owner->second.server, owner->second.tool) != key)
        return fail("McpToolNameTaken");
    if (owner == owners_.end()) {
        // The limit counts names, not tools: one that has had two names takes two places.
        if (owners_.size() == kMostNames) return fail("McpToolNameLimitExceeded");
        owners_.emplace(name, Owner{std::string(server), std::string(tool)});
    }
    names_[key] = name;
    return name;
}

std::optional<ToolNames::Owner> ToolNames::owner(std::string_view name) const {
    std::lock_guard lock(mutex_);
    auto found = owners_.find(name);
    return found == owners_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace zelk::extensions::mcp
