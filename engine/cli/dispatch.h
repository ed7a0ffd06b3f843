#pragma once
#include "engine/cli/launch_options.h"

namespace zelk::cli {

// Runs the command of the line, after the checks that hold for every command, and tells the user about an
// error that it returns. The exit status.
int run_command(const CommandLine& line, bool host_managed);

// "zelk: zelk mcp isn't part of this build yet", and the status of a failure.
int not_in_this_build(std::string_view words);

}  // namespace zelk::cli
