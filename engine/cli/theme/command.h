#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk theme`: lists, shows, checks and saves the terminal's colours.
Result<int> run_theme(const Invocation& invocation);

}  // namespace zelk::cli
