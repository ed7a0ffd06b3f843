#pragma once
#include "base/sync/cancel.h"
#include "engine/providers/auth/account.h"

namespace zelk::cli {

// Tries again what earlier sign-outs of that account left to revoke, and says what had to be given up.
void retry_sign_outs(providers::Account account, const Cancel& cancel);

}  // namespace zelk::cli
