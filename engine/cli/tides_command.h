#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk tides`: prompts that run on a schedule, and the scheduler that runs them.
Result<int> run_tides(const Invocation& invocation);

}  // namespace zelk::cli
