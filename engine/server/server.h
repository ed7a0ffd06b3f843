#pragma once
#include "base/error.h"
#include "engine/config/run_overrides.h"

namespace zelk::server {

// Serves one client on the two descriptors until it goes: the Agent Client Protocol, one JSON-RPC object a
// line. Answers the exit status. A turn that runs at the end stays open for the next start; then the process
// must end without destructors.
Result<int> serve(const config::RunOverrides& overrides, int input, int output);

}  // namespace zelk::server
