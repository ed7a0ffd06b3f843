#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk session`: reads a saved session without opening it for work, also while another process has it.
Result<int> run_session(const Invocation& invocation);

}  // namespace zelk::cli
