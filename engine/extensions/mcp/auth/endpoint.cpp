/*
 * Sends one sign-in request with limits on its time and size, and puts addresses outside the
 * server's own origin under the OAuth address checks.
 */
#include "engine/extensions/mcp/auth/endpoint.h"

#include "base/net/oauth_endpoint.h"

namespace zelk::extensions::mcp {

Result<http::Response> ask_endpoint(std::string_view server_url, http::Request request,
                                    const Cancel& cancel) {
    request.limits.total = Deadline::in_ms(15'000);
    request.limits.body_bytes = 1 << 20;
    auto server = Url::parse(server_url);
    // A server may be asked at its own origin wherever it is. If server_url doesn't parse, the
    // checks apply.
    const bool at_home =
        server && server->scheme == request.url.scheme && server->authority() == request.url.authority();
    if (!at_home) {
        TRY(oauth::check_endpoint(request.url.text(), server_url));
        request.allow_address = oauth::address_rule(request.url, server_url);
    }
    auto response = http::Client::shared().send(request, cancel);
    if (!response) return std::unexpected(std::move(response).error().error);
    return *std::move(response);
}

}  // namespace zelk::extensions::mcp
