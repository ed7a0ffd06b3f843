/*
 * Declares the `zelk teams` command, which answers its exit status.
 */
#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

Result<int> run_teams(const Invocation& invocation);

}  // namespace zelk::cli
