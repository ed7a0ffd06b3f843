#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

Result<int> run_credits(const Invocation& invocation);  // what is left at the gateway
Result<int> run_usage(const Invocation& invocation);    // what was used of the selected provider's account

}  // namespace zelk::cli
