#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk replay TAPE`: plays what a terminal session wrote, and shows what its person saw.
Result<int> run_replay(const Invocation& invocation);

}  // namespace zelk::cli
