#pragma once
#include <string>
#include <string_view>

namespace zelk::providers {

// Where in a request the gateway found fault, and the shape of that request, in counts and kinds alone:
// "path=prompt.3.content expected=string received=undefined bytes=812 prompt_count=4 …".
std::string describe_refused_request(std::string_view request_body, std::string_view error_body);

}  // namespace zelk::providers
