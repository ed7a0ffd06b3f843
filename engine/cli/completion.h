#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk completion SHELL`: the script by which bash, zsh or fish complete a command line of zelk. It holds
// the commands, flags and settings of this build.
Result<int> run_completion(const Invocation& invocation);

}  // namespace zelk::cli
