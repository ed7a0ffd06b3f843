#pragma once
#include <cstdint>
#include <functional>

#include "engine/extensions/mcp/auth/credentials.h"

namespace zelk::extensions::mcp {

enum class SignedOut : uint8_t {
    was_not_signed_in,
    revoked,
    not_revoked,    // its server offers no way to
    later,          // the server didn't confirm it: the next command tries again
    not_confirmed,  // the same, and nobody will
};
// Removes the saved login, then has its server end it. Errors: it is still there.
Result<SignedOut> sign_out(const SignInKey& key, const Cancel& cancel);

// Tries again what earlier sign-outs left. `tell` gets a line about those that were given up unrevoked, and
// says whether the person has read it.
void sweep_sign_outs(const std::function<bool(const std::string& line)>& tell, const Cancel& cancel);

}  // namespace zelk::extensions::mcp
