#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk config`: lists the settings with their places, and changes the user's own.
Result<int> run_config(const Invocation& invocation);

}  // namespace zelk::cli
