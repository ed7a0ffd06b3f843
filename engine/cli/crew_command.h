#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk crew`: the teammates that the window's crew has as well.
Result<int> run_crew(const Invocation& invocation);

}  // namespace zelk::cli
