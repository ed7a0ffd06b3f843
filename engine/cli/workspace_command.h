#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk workspace`: the folders that sessions of this workspace may also work in.
Result<int> run_workspace(const Invocation& invocation);

}  // namespace zelk::cli
