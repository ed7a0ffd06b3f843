#pragma once
#include <functional>
#include <string_view>

#include "base/error.h"
#include "base/net/url.h"

struct sockaddr;

namespace zelk::oauth {

// Whether tokens may go to an address that a stranger named: an MCP server's metadata, or what was stored of
// it. InsecureEndpoint: no https, which only this machine may do without. InternalEndpoint: this machine, the
// network behind it or a cloud's metadata service, unless endpoint and server are both on this machine. Names
// aren't looked up.
Result<void> check_endpoint(std::string_view endpoint, std::string_view server);

// The same for the address that its name leads to, as http::Request::allow_address: a public server may name
// a host that resolves to an internal one. Looks the server up: where that is internal itself, as in many
// companies, there is no rule; nor through a proxy, which resolves names on its own.
std::function<bool(const sockaddr&)> address_rule(const Url& endpoint, std::string_view server);

}  // namespace zelk::oauth
