#pragma once
#include <functional>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/config/launch_options.h"

namespace zelk::server {

// Serves one client on the two descriptors until it goes: the Agent Client Protocol, one JSON-RPC object a
// line. Answers the exit status. A turn that runs at the end stays open for the next start; then the process
// must end without destructors. `commands`: whether our command line has one of that name, for those that
// people type there after a "/". Where `stop` is requested, the client counts as gone.
Result<int> serve(const config::LaunchFlags& flags, std::function<bool(std::string_view name)> commands,
                  int input, int output, const Cancel& stop);

}  // namespace zelk::server
