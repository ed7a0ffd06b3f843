#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/net/http_parser.h"

namespace zelk::extensions::mcp {

// What a server says with a 401 or 403, as far as a sign-in can use it.
struct BearerChallenge {
    std::string metadata_url, scope, error, description;
    // The token is good, but not for that.
    bool wants_more_access() const { return error == "insufficient_scope"; }
};
BearerChallenge read_challenge(std::string_view header);
std::string challenges_of(const http::Headers& headers);  // there may be several, for other ways to sign in

// "docs refused the saved login (invalid_token: "It has expired")"
std::string describe_refused_login(std::string_view server, const BearerChallenge& challenge,
                                   int64_t at_ms = 0);
std::string describe_wanted_access(std::string_view server);  // "docs asks for more access"
// "The sign-in server refused to renew the saved login (invalid_grant) on Mar 3 at 12:44"
std::string describe_refused_renewal(std::string_view code, int status, int64_t at_ms = 0);

}  // namespace zelk::extensions::mcp
