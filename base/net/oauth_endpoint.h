#pragma once
#include <string_view>

#include "base/error.h"

namespace zelk::oauth {

// Whether tokens may go to an address that a stranger named: an MCP server's metadata, or what was stored of
// it. InsecureEndpoint: no https, which only this machine may do without. InternalEndpoint: this machine, the
// network behind it or a cloud's metadata service, unless endpoint and server are both on this machine. Names
// aren't looked up.
Result<void> check_endpoint(std::string_view endpoint, std::string_view server);

}  // namespace zelk::oauth
