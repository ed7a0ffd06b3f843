#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"

// An MCP server as people configure it: one object in `mcp.json`, a project's `.mcp.json` or a mod.
namespace zelk::extensions::mcp {

struct NameValue {
    std::string name, value;
    bool operator==(const NameValue&) const = default;
};

enum class Source : uint8_t { user, client, project, mod };
enum class Transport : uint8_t { stdio, http, sse };
enum class Approval : uint8_t { undecided, approved, rejected };  // of a project's server

struct OAuthConfig {
    std::string resource, issuer, client_id, client_secret_env, client_metadata_url;
    std::vector<std::string> scopes;
    std::optional<uint16_t> callback_port;
    bool operator==(const OAuthConfig&) const = default;
};

struct ServerConfig {
    std::string name, mod;  // of a mod's server: that mod
    Source source{};
    Approval approval{};
    Transport transport{};
    bool enabled = true, shared = true, required = false;
    bool acp_type = false;      // a client's, of a kind that only it could carry
    bool always_loaded = true;  // a client's: its tools stand in each request

    std::vector<std::string> command;  // with its arguments
    std::string folder;                // empty: the home folder, the workspace for a project's
    std::vector<NameValue> environment;

    std::string url;
    std::vector<NameValue> headers, header_env;  // the second ones' values are names of variables
    std::string bearer_token_env;
    std::optional<OAuthConfig> oauth;

    uint32_t startup_timeout_ms = 30'000, operation_timeout_ms = 300'000;
    uint8_t restart_limit = 1;
};

// What is wrong with an entry, in the order of their words in config_words.cpp.
enum class EntryFault : uint8_t {
    not_object,
    url_without_type,
    command,
    type,
    url,
    url_insecure,
    url_credentials,
    url_fragment,
    url_space_or_control,
    url_no_host,
    url_scheme,
    headers,
    authorization,
    oauth,
    env,
    bearer_token_env,
    enabled,
    shared,
    required,
    startup_timeout_ms,
    operation_timeout_ms,
    restart_limit,
    variable,
    name,
    other,
    empty_name,  // the last ones only of a mod's
    program_too_long,
    program_outside,
};

// References to the environment stay as they are written: see config_files.h.
std::expected<ServerConfig, EntryFault> read_server_entry(std::string_view name, json::Value entry,
                                                          Source source, Approval approval);

// Whether a server may be spoken to there: https, or plain http on this machine. InvalidEndpoint,
// InsecureEndpoint, EndpointHasCredentials, EndpointHasFragment, EndpointHasSpaceOrControl, EndpointNoHost,
// EndpointScheme.
Result<void> check_endpoint_url(std::string_view url);

// Whether these may be sent with each request. InvalidHeaderName, InvalidHeaderValue, ReservedHeader,
// DuplicateHeader.
Result<void> check_headers(std::span<const NameValue> headers);
bool is_header_value(std::string_view value);

bool is_variable_name(std::string_view name);

// A name can be shown: it has no control, invisible or direction-changing characters, and is UTF-8.
bool is_printable_name(std::string_view name);

}  // namespace zelk::extensions::mcp
