#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk acp`: serves an editor, or our own window, on standard input and output.
Result<int> run_acp(const Invocation& invocation);

}  // namespace zelk::cli
