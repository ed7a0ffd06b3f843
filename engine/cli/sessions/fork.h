#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk session fork ID`: copies a session's finished turns into a new one, also while somebody works there.
Result<int> run_session_fork(const Invocation& invocation);

}  // namespace zelk::cli
