#pragma once
#include "engine/cli/launch_options.h"

namespace zelk::cli {

// Runs the command of the line, after the checks that hold for every command, and tells the user about an
// error that it returns. The exit status.
int run_command(const CommandLine& line, bool host_managed);

}  // namespace zelk::cli
