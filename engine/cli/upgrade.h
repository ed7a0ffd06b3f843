#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk upgrade`: brings the program up to the newest release of its channel.
Result<int> run_upgrade(const Invocation& invocation);

}  // namespace zelk::cli
