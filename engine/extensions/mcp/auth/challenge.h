#pragma once
#include <string>
#include <string_view>

namespace zelk::extensions::mcp {

// What a server says with a 401 or 403, as far as a sign-in can use it.
struct BearerChallenge {
    std::string metadata_url, scope, error, description;
};
BearerChallenge read_challenge(std::string_view header);

// "docs refused the saved login (invalid_token: "It has expired")"
std::string describe_refused_login(std::string_view server, const BearerChallenge& challenge);
// "The sign-in server refused to renew the saved login (invalid_grant)"
std::string describe_refused_renewal(std::string_view code);

}  // namespace zelk::extensions::mcp
