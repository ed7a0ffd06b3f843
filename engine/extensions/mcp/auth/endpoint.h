#pragma once
#include <string_view>

#include "base/net/http_client.h"
#include "base/net/oauth.h"
#include "base/text/enum_words.h"

namespace zelk::extensions::mcp {

// How a client proves who it is, in the words of the protocol.
inline constexpr auto kClientMethods =
    enum_words<oauth::Client::Method>({{oauth::Client::Method::none, "none"},
                                       {oauth::Client::Method::basic, "client_secret_basic"},
                                       {oauth::Client::Method::post, "client_secret_post"}});

// Asks an endpoint that this server named for its sign-in: within 15 seconds, and never at an internal
// address that a public server leads us to. InsecureEndpoint, InternalEndpoint, AddressRefused, errors of the
// network.
Result<http::Response> ask_endpoint(std::string_view server_url, http::Request request, const Cancel& cancel);

}  // namespace zelk::extensions::mcp
