#pragma once
#include <cstdint>
#include <functional>

#include "base/sync/cancel.h"

namespace zelk::providers {

// Runs what must not end with whoever asked for it: a token request that is out, a revocation. The end of the
// process gives it that long (finish_sign_in_work), then the token that it gets is cancelled.
void run_beside(const char* name, int64_t grace_ms, std::function<void(const Cancel&)> work);

}  // namespace zelk::providers
