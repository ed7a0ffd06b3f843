#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk status` and `zelk permissions`: what a run in this folder would go by, without starting one.
Result<int> run_status(const Invocation& invocation);
Result<int> run_permissions(const Invocation& invocation);

}  // namespace zelk::cli
