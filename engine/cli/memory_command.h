#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk memory`: what is kept for later tasks, without a window.
Result<int> run_memory(const Invocation& invocation);

}  // namespace zelk::cli
