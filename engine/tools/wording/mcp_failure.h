#pragma once
#include <string>
#include <string_view>

namespace zelk::tools {

// Why a call of a server's tool failed, for people, on one line: the server's own words, out of what the
// model read of them.
std::string mcp_failure(std::string_view output);

}  // namespace zelk::tools
