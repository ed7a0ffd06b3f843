#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/secret.h"
#include "base/net/http_client.h"
#include "engine/config/connections.h"

namespace zelk::providers {

// A request to a declared connection, with its headers and whatever it authenticates with.
struct ConnectionRequest {
    http::Request http;           // all but the method, the body and the limits
    std::vector<Secret> secrets;  // that it carries: never to be seen in an error's text
    std::optional<uint64_t> helper_token;
};

// `path` follows the base URL. `token` is the bearer token, or empty; a helper's is fetched here.
// MissingConfiguredProviderHeader, InvalidConfiguredProviderHeader, ConfiguredCommandAuthFailed,
// ConfiguredCommandAuthLimit, Cancelled, Timeout.
Result<ConnectionRequest> connection_request(const config::Connection& connection, std::string_view path,
                                             std::string_view accept, const Secret& token,
                                             const Cancel& cancel, Deadline deadline);

// A helper's token that the server did not take is forgotten; whether there was one.
bool refuse_helper_token(const config::Connection& connection, const ConnectionRequest& request);

// The models that the connection's server lists. Cancelled, or why there is no list.
Result<std::vector<std::string>> fetch_model_ids(const config::Connection& connection, const Secret& token,
                                                 const Cancel& cancel);

// What people read when its server gives no answer, and what helps: neither has a full stop.
struct UnreachableText {
    std::string what, fix;
};
UnreachableText unreachable_text(const config::Connection& connection, const Error& error);

}  // namespace zelk::providers
