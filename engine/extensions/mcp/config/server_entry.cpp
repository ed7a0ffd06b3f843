/*
 * Turns one JSON entry into a server's configuration or names the first fault that it meets. The
 * type is read first, since it decides whether a command or an address is required and which other
 * members are looked at. Small readers each handle one kind of value and leave the choice of fault
 * to their caller. The checks of addresses, headers and names below them also serve callers
 * outside, who apply them again to values that come from variables or mods.
 */
#include "engine/extensions/mcp/config/server_entry.h"

#include <algorithm>
#include <charconv>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/config/connection_checks.h"

namespace zelk::extensions::mcp {
namespace {

using Fault = std::unexpected<EntryFault>;
constexpr size_t kMostHostBytes = 254, kMostPathBytes = 4096;

// All or nothing: one item that isn't a string refuses the whole array. An empty array is
// accepted, and callers that need a word must check for it.
std::optional<std::vector<std::string>> texts(json::Value value) {
    if (!value.is(json::Kind::array)) return std::nullopt;
    std::vector<std::string> all;
    for (json::Value item : value.items()) {
        if (!item.string()) return std::nullopt;
        all.emplace_back(item.text());
    }
    return all;
}

// An absent member means no pairs, while one that is there has to be an object of strings.
std::optional<std::vector<NameValue>> pairs(json::Value value) {
    if (!value) return std::vector<NameValue>{};
    if (!value.is(json::Kind::object)) return std::nullopt;
    std::vector<NameValue> all;
    for (auto [name, item] : value.members()) {
        if (!item.string()) return std::nullopt;
        all.push_back({std::string(name), std::string(item.text())});
    }
    return all;
}

// A value that isn't a boolean leaves the flag as it was and gives false.
bool read_flag(json::Value value, bool& into) {
    if (value) into = value.boolean().value_or(into);
    // This asks whether there is a boolean, not what it says: a flag of false is read
    // successfully.
    return !value || value.boolean();
}

// Accepts 1 to 4294967295 milliseconds. Zero, negative and larger numbers are refused before the
// cast could cut them, and the default stays if the member is absent.
bool read_timeout(json::Value value, uint32_t& into) {
    if (!value) return true;
    auto ms = value.integer();
    if (!ms || *ms < 1 || *ms > UINT32_MAX) return false;
    into = static_cast<uint32_t>(*ms);
    return true;
}

// No type means a local command; an unknown word gives nothing rather than a default.
std::optional<Transport> read_type(json::Value type) {
    if (!type) return Transport::stdio;
    if (is_one_of(type.text(), {"stdio", "local"})) return Transport::stdio;
    if (is_one_of(type.text(), {"http", "streamable-http"})) return Transport::http;
    if (type.text() == "sse") return Transport::sse;
    return std::nullopt;
}

// Both ways of writing it give the same list: "node" with the arguments ["a.js"], or the array
// ["node", "a.js"]. Beside an array, "args" isn't read. After success the list has at least one
// word, on which later code relies.
bool read_command(json::Value entry, std::vector<std::string>& command) {
    json::Value value = entry["command"];
    if (value.string()) {
        command = {std::string(value.text())};
        if (!entry["args"]) return true;
        auto arguments = texts(entry["args"]);
        if (!arguments) return false;
        command.insert(command.end(), arguments->begin(), arguments->end());
        return true;
    }
    auto words = texts(value);
    if (!words || words->empty()) return false;
    command = *std::move(words);
    return true;
}

// Meant for an address that has already failed: it runs the check again to get the error's name.
// Names outside the table, such as "InvalidEndpoint", end as the general fault.
EntryFault url_fault(std::string_view url) {
    auto checked = check_endpoint_url(url);
    if (checked) return EntryFault::url;
    static constexpr std::pair<std::string_view, EntryFault> kFaults[] = {
        {"InsecureEndpoint", EntryFault::url_insecure},
        {"EndpointHasCredentials", EntryFault::url_credentials},
        {"EndpointHasFragment", EntryFault::url_fragment},
        {"EndpointHasSpaceOrControl", EntryFault::url_space_or_control},
        {"EndpointNoHost", EntryFault::url_no_host},
        {"EndpointScheme", EntryFault::url_scheme},
    };
    for (auto [name, fault] : kFaults)
        if (checked.error() == name) return fault;
    return EntryFault::url;
}

bool is_authorization(std::string_view name) { return equal_ignoring_case(name, "Authorization"); }

std::expected<void, EntryFault> read_headers(json::Value entry, ServerConfig& server) {
    auto headers = pairs(entry["headers"]);
    if (!headers) return Fault(EntryFault::headers);
    // A plain Authorization header passes only in a project's entry; in header_env it is refused
    // whatever the source.
    for (const NameValue& header : *headers)
        if (is_authorization(header.name) && server.source != Source::project)
            return Fault(EntryFault::authorization);
    if (!check_headers(*headers)) return Fault(EntryFault::other);
    server.headers = *std::move(headers);

    auto variables = pairs(entry["header_env"]);
    if (!variables) return Fault(EntryFault::headers);
    for (const NameValue& header : *variables) {
        if (is_authorization(header.name)) return Fault(EntryFault::authorization);
        if (!is_variable_name(header.value)) return Fault(EntryFault::headers);
    }
    // The values are variable names by now, so what this can still find is a bad, reserved or
    // repeated header name.
    if (!check_headers(*variables)) return Fault(EntryFault::headers);
    server.header_env = *std::move(variables);
    return {};
}

// Absent and null leave it empty; a text must say something.
bool read_text(json::Value value, std::string& into) {
    if (!value || value.is(json::Kind::null)) return true;
    // Trimming is only for the test: the text is stored with its blanks.
    if (trim(value.text()).empty()) return false;
    into = value.text();
    return true;
}

// Beyond https without user info or fragment, the address needs a real path. The query is cut off
// and the rest decoded first, so that "/%2F" is seen as "//" and refused like "/", while
// "/client.json" passes.
bool is_metadata_url(std::string_view url) {
    if (!equal_ignoring_case(web_scheme(url), "https") || has_malformed_authority(url)) return false;
    auto parsed = Url::parse(url);
    if (!parsed || !parsed->user_info.empty() || url.find('#') != std::string_view::npos) return false;
    std::string_view path(parsed->target);
    auto decoded = percent_decode(path.substr(0, path.find('?')));
    return decoded && decoded->size() <= kMostPathBytes &&
           decoded->find_first_not_of('/') != std::string::npos;
}

// Any member that is wrong refuses the whole object, so a caller never gets settings that are half
// read.
std::optional<OAuthConfig> read_oauth(json::Value value) {
    OAuthConfig oauth;
    if (!value.is(json::Kind::object)) return std::nullopt;
    if (!read_text(value["resource"], oauth.resource) || !read_text(value["issuer"], oauth.issuer) ||
        !read_text(value["client_id"], oauth.client_id) ||
        !read_text(value["client_secret_env"], oauth.client_secret_env) ||
        !read_text(value["client_metadata_url"], oauth.client_metadata_url))
        return std::nullopt;
    if (value["scopes"]) {
        auto scopes = texts(value["scopes"]);
        if (!scopes) return std::nullopt;
        oauth.scopes = *std::move(scopes);
    }
    if (json::Value port = value["callback_port"]) {
        auto number = port.integer();
        // The range is checked before the cast: 65536 would otherwise become 0.
        if (!number || *number < 1 || *number > UINT16_MAX) return std::nullopt;
        oauth.callback_port = static_cast<uint16_t>(*number);
    }
    // The secret is given as a variable's name, and it needs a client number that it belongs to.
    if (!oauth.client_secret_env.empty() &&
        (!is_variable_name(oauth.client_secret_env) || oauth.client_id.empty()))
        return std::nullopt;
    // The resource has to meet the same rules as a server's address.
    if (!oauth.resource.empty() && !check_endpoint_url(oauth.resource)) return std::nullopt;
    if (!oauth.client_metadata_url.empty() && !is_metadata_url(oauth.client_metadata_url))
        return std::nullopt;
    return oauth;
}

}  // namespace

// The order of the checks decides which fault is reported when an entry has several. Approval is
// stored as given and not judged here.
std::expected<ServerConfig, EntryFault> read_server_entry(std::string_view name, json::Value entry,
                                                          Source source, Approval approval) {
    ServerConfig server{.name = std::string(name), .source = source, .approval = approval};
    if (!entry.is(json::Kind::object)) return Fault(EntryFault::not_object);
    auto type = read_type(entry["type"]);
    if (!type) return Fault(EntryFault::type);
    server.transport = *type;
    if (!read_flag(entry["enabled"], server.enabled)) return Fault(EntryFault::enabled);
    if (!read_flag(entry["shared"], server.shared)) return Fault(EntryFault::shared);
    if (!read_flag(entry["required"], server.required)) return Fault(EntryFault::required);
    // The flag is still checked for its type, but a project can't make its own server required.
    if (source == Source::project) server.required = false;

    const bool remote = server.transport != Transport::stdio;
    if (remote) {
        if (!entry["url"].string()) return Fault(EntryFault::url);
        server.url = entry["url"].text();
        // The address is stored first and then checked; on a fault the whole configuration is
        // dropped with it.
        if (!check_endpoint_url(server.url)) return Fault(url_fault(server.url));
    }
    if (!read_timeout(entry["startup_timeout_ms"], server.startup_timeout_ms))
        return Fault(EntryFault::startup_timeout_ms);
    if (!read_timeout(entry["operation_timeout_ms"], server.operation_timeout_ms))
        return Fault(EntryFault::operation_timeout_ms);
    if (!remote) {
        // Read for local servers only; 0 is allowed, and 255 is the most that the field can hold.
        if (json::Value limit = entry["restart_limit"]) {
            auto number = limit.integer();
            if (!number || *number < 0 || *number > UINT8_MAX) return Fault(EntryFault::restart_limit);
            server.restart_limit = static_cast<uint8_t>(*number);
        }
        // Without a type the entry counts as a local command, so an address in it gets a fault of
        // its own instead of a complaint about the command. With a local type written out, the
        // address is ignored.
        if (!entry["type"] && entry["url"]) return Fault(EntryFault::url_without_type);
        if (!read_command(entry, server.command)) return Fault(EntryFault::command);
    }
    // If both spellings are there, "environment" is used and "env" isn't looked at.
    auto environment = pairs(entry["environment"] ? entry["environment"] : entry["env"]);
    if (!environment) return Fault(EntryFault::env);
    server.environment = *std::move(environment);
    // Headers, token and sign-in settings of a local server aren't read, so mistakes in them go
    // unreported.
    if (!remote) return server;

    if (auto read = read_headers(entry, server); !read) return Fault(read.error());
    // Null counts as absent here; anything else must be a variable's name, not the token itself.
    if (json::Value token = entry["bearer_token_env"]; token && !token.is(json::Kind::null)) {
        if (!is_variable_name(token.text())) return Fault(EntryFault::bearer_token_env);
        server.bearer_token_env = token.text();
    }
    if (entry["oauth"]) {
        server.oauth = read_oauth(entry["oauth"]);
        if (!server.oauth) return Fault(EntryFault::oauth);
    }
    return server;
}

// The general shape is tested first and gives "InvalidEndpoint"; then come the faults that have
// names of their own. An address with both a blank and a fragment is reported for the blank.
Result<void> check_endpoint_url(std::string_view url) {
    const size_t colon = url.find(':');
    if (colon == std::string_view::npos || colon == 0) return fail("InvalidEndpoint");
    const std::string_view scheme = url.substr(0, colon);
    if (!is_letter(scheme[0]) || !std::ranges::all_of(scheme, [](char c) {
            return is_letter_or_digit(static_cast<unsigned char>(c)) || c == '+' || c == '-' || c == '.';
        }))
        return fail("InvalidEndpoint");
    const bool has_authority = url.substr(colon + 1).starts_with("//");
    std::string_view authority = has_authority ? url.substr(colon + 3) : std::string_view();
    // Cutting at the first slash, question mark or hash keeps an @ in the path from being taken
    // for credentials.
    authority = authority.substr(0, authority.find_first_of("/?#"));
    const size_t at = authority.rfind('@');
    // The last @ separates the user from the host: "me:pw@host:80" leaves "host:80". A rest that
    // begins with a colon is a port without a host.
    const std::string_view host = at == std::string_view::npos ? authority : authority.substr(at + 1);
    if (has_authority && (host.empty() || host[0] == ':' || has_malformed_authority(url)))
        return fail("InvalidEndpoint");

    // The bytes are taken as unsigned: as negative numbers, those above 0x7f would all fall below
    // 0x21 and be refused.
    if (std::ranges::any_of(url, [](unsigned char c) { return c < 0x21 || c == 0x7f; }))
        return fail("EndpointHasSpaceOrControl");
    if (at != std::string_view::npos) return fail("EndpointHasCredentials");
    if (url.find('#') != std::string_view::npos) return fail("EndpointHasFragment");
    if (!has_authority) return fail("EndpointNoHost");
    const bool plain = equal_ignoring_case(scheme, "http");
    if (!plain && !equal_ignoring_case(scheme, "https")) return fail("EndpointScheme");
    auto parsed = Url::parse(url);  // what the requests will use
    if (!parsed || parsed->host.size() > kMostHostBytes) return fail("InvalidEndpoint");
    // Unencrypted http is accepted for these loopback hosts alone. The parsed host is compared,
    // not the piece cut out above, so the decision fits where the request will go.
    if (plain && !is_one_of(parsed->host, {"127.0.0.1", "localhost", "::1"})) return fail("InsecureEndpoint");
    return {};
}

// A line break would end the header and start another, so control characters are refused, except
// for the tab. An empty value and bytes above 0x7f pass.
bool is_header_value(std::string_view value) {
    return std::ranges::all_of(value, [](unsigned char c) { return c == '\t' || (c >= 0x20 && c != 0x7f); });
}

// Stops at the first bad header. Names are compared without regard to case throughout, so "X-Key"
// and "x-key" are duplicates and "host" is reserved.
Result<void> check_headers(std::span<const NameValue> headers) {
    static constexpr std::string_view kOurs[] = {
        "Host",           "Accept",         "Accept-Encoding",   "Connection",    "Content-Type",
        "Content-Length", "Mcp-Session-Id", "Transfer-Encoding", "Last-Event-ID", "MCP-Protocol-Version",
        "Mcp-Method",     "Mcp-Name",
    };
    for (size_t i = 0; i < headers.size(); ++i) {
        const auto& [name, value] = headers[i];
        auto same = [&](std::string_view other) { return equal_ignoring_case(name, other); };
        if (!config::is_header_name(name)) return fail("InvalidHeaderName");
        if (!is_header_value(value)) return fail("InvalidHeaderValue");
        if (std::ranges::any_of(kOurs, same) ||
            equal_ignoring_case(std::string_view(name).substr(0, 10), "Mcp-Param-"))
            return fail("ReservedHeader");
        for (const NameValue& earlier : headers.first(i))
            if (same(earlier.name)) return fail("DuplicateHeader");
    }
    return {};
}

// The test for an empty name must come first, as the next one reads the first byte. "KEY1" can
// pass, "1KEY" can't.
bool is_variable_name(std::string_view name) {
    return !name.empty() && !is_digit(static_cast<unsigned char>(name[0])) &&
           std::ranges::all_of(name, is_word_byte);
}

// Letters of any script and blanks pass. An empty name does, too, so callers that need one have to
// test for that themselves.
bool is_printable_name(std::string_view name) {
    static constexpr std::pair<char32_t, char32_t> kHidden[] = {
        {0, 0x1f},        {0x7f, 0x9f},     {0x61c, 0x61c},     {0x200b, 0x200f},   {0x2028, 0x202e},
        {0x2060, 0x206f}, {0xfeff, 0xfeff}, {0xe0000, 0xe007f}, {0xe0100, 0xe01ef},
    };
    for (size_t at = 0; at < name.size();) {
        const Utf8Step step = utf8_step(name, at);
        // Broken UTF-8 is refused before its character is looked at. The ranges include both of
        // their ends.
        if (!step.valid || std::ranges::any_of(kHidden, [&](auto range) {
                return step.character >= range.first && step.character <= range.second;
            }))
            return false;
        at += step.size;
    }
    return true;
}

}  // namespace zelk::extensions::mcp
