#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk login [brantel|google] --api-key` takes a key from the terminal, where nobody can read along.
Result<int> run_login(const Invocation& invocation);

}  // namespace zelk::cli
