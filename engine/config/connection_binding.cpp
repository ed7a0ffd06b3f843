#include <algorithm>

#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/net/url.h"
#include "base/process/environment.h"
#include "base/text/ascii.h"
#include "engine/config/connections.h"
#include "engine/config/mods/installed.h"
#include "engine/config/provider_keys.h"
#include "engine/config/run_overrides.h"

namespace zelk::config {
namespace {

constexpr std::string_view kOwnWords[] = {"provider-key", "kimi-token", "copilot-token"};

void add_field(std::string& out, std::string_view text) {
    for (int shift = 56; shift >= 0; shift -= 8) out += char(uint64_t(text.size()) >> shift);
    out += text;
}

void add_command(std::string& out, const std::vector<std::string>& command) {
    add_field(out, "command");
    out += {char(command.size()), 0, 0, 0};  // little-endian, unlike the fields
    for (const std::string& word : command) add_field(out, word);
}

// The base URL around its port; only of a server on this machine.
struct LocalUrl {
    std::string before, after;
};
std::optional<LocalUrl> local_url(const std::string& base_url) {
    auto url = Url::parse(base_url);
    if (!url || !is_loopback_host(url->host)) return {};
    const size_t host = base_url.find("://") + 3, path = std::min(base_url.find('/', host), base_url.size());
    const size_t name = base_url[host] == '[' ? base_url.find(']', host) : host;
    return LocalUrl{base_url.substr(0, std::min(base_url.find(':', name), path)), base_url.substr(path)};
}

// As versions before the second one made it, from an entry as it stood then.
Digest first_fingerprint(const Connection& connection, const std::string& base_url) {
    std::string bytes = "zelk-configured-provider-v1";
    add_field(bytes, connection.id);
    add_field(bytes, protocol_word(connection.protocol));
    add_field(bytes, base_url);
    switch (connection.auth) {
        case Connection::Auth::none: add_field(bytes, "none"); break;
        case Connection::Auth::bearer:
            add_field(bytes, "bearer");
            add_field(bytes, connection.token_variable);
            break;
        case Connection::Auth::command: add_command(bytes, connection.command); break;
    }
    return sha256(bytes);
}

// How the entry may have stood when it was bound: settings and programs have moved since.
std::vector<Connection> earlier_entries(const Connection& connection) {
    std::vector<Connection> entries{connection};
    if (connection.auth != Connection::Auth::bearer && !asks_for_saved_key(connection)) return entries;
    Connection entry = connection;
    entry.auth = Connection::Auth::command;
    entry.command = {own_program_to_keep(), "provider-key", connection.id};
    entries.push_back(entry);
    entry.auth = Connection::Auth::bearer;  // by the name that the window gave to a key's variable
    entry.token_variable.clear();
    for (char c : connection.id)
        entry.token_variable += is_lower(c) ? char(c - 'a' + 'A') : is_letter_or_digit(c) ? c : '_';
    entry.token_variable += "_API_KEY";
    entries.push_back(std::move(entry));
    return entries;
}

bool was_bound_by_an_earlier_version(const Connection& connection, const Digest& binding) {
    const std::vector<Connection> entries = earlier_entries(connection);
    auto is_bound = [&](const std::string& base_url) {
        return std::ranges::any_of(
            entries, [&](const Connection& entry) { return first_fingerprint(entry, base_url) == binding; });
    };
    if (is_bound(connection.base_url)) return true;
    // The port was part of it. Which one it was shows only by trying them: some ten milliseconds, once.
    const auto url = local_url(connection.base_url);
    if (!url) return false;
    if (is_bound(url->before + url->after)) return true;
    for (int port = 1; port <= UINT16_MAX; ++port)
        if (is_bound(url->before + ":" + std::to_string(port) + url->after)) return true;
    return false;
}

}  // namespace

// The port of a server on this machine is no other place, and it's one login whether its key comes from a
// variable or from us.
Digest connection_fingerprint(const Connection& connection) {
    std::string bytes = "zelk-configured-provider-v2";
    add_field(bytes, connection.id);
    add_field(bytes, protocol_word(connection.protocol));
    const auto local = local_url(connection.base_url);
    add_field(bytes, local ? local->before + local->after : connection.base_url);
    if (connection.auth == Connection::Auth::none) {
        add_field(bytes, "none");
    } else if (connection.auth == Connection::Auth::bearer || asks_for_saved_key(connection)) {
        add_field(bytes, "key");
    } else {
        std::vector<std::string> command = connection.command;
        if (command.size() > 1 && contains(kOwnWords, command[1]))
            command[0] = "zelk";  // an update may move it
        if (connection.mod &&
            is_inside(command[0], connection.mod->folder))  // the same for the mod's next version
            command[0] = connection.mod->link + command[0].substr(connection.mod->folder.size());
        add_command(bytes, command);
    }
    if (connection.mod) add_field(bytes, connection.mod->link);
    return sha256(bytes);
}

Result<ProviderRef> bind_provider(ProviderRef provider, const std::vector<Connection>& connections) {
    if (provider.kind != ProviderKind::connection) return provider;
    const Connection* connection = find_connection(connections, provider.connection);
    if (!connection && provider.binding) return fail("ConfiguredProviderRemoved");
    if (!connection) return fail("UnknownConfiguredProvider", unknown_provider_text(provider.connection));
    const Digest now = connection_fingerprint(*connection);
    if (provider.binding && *provider.binding != now &&
        !was_bound_by_an_earlier_version(*connection, *provider.binding))
        return fail("ConfiguredProviderChanged");
    provider.binding = now;
    return provider;
}

}  // namespace zelk::config
