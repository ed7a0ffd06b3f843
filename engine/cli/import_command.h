#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk import`: conversations with other agents on this computer.
Result<int> run_import(const Invocation& invocation);

}  // namespace zelk::cli
