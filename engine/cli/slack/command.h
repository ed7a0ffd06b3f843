#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk slack install`, `status` and `refresh`.
Result<int> run_slack(const Invocation& invocation);

}  // namespace zelk::cli
