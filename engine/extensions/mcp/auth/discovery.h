#pragma once
#include <string>
#include <vector>

#include "base/error.h"
#include "base/net/oauth.h"
#include "engine/extensions/mcp/config/launch.h"

namespace zelk::extensions::mcp {

// Who signs people in to a server, as it and he say.
struct SignInPlace {
    std::string resource;  // what tokens are asked for
    std::vector<std::string> scopes;
    oauth::Metadata issuer;
};
// Asks the server, then its sign-in server. SignInFailed, with the reason as the end of a sentence;
// Cancelled.
Result<SignInPlace> find_sign_in(const Launch& launch, const Cancel& cancel);

// As what zelk signs in there: as configured, by its own address, or as it registers now. SignInFailed.
Result<oauth::Client> find_client(const Launch& launch, const SignInPlace& place, const std::string& redirect,
                                  const Cancel& cancel);

}  // namespace zelk::extensions::mcp
