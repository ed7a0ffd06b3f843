#pragma once
#include "base/error.h"
#include "engine/config/launch_options.h"

namespace zelk::tui {

// The interactive session, from its first frame to its end; answers the exit status, or
// why it could not start.
Result<int> run_interactive(const config::LaunchOptions& launch);

}  // namespace zelk::tui
