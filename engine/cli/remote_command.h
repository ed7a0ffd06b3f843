#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk remote-serve`: lets a phone drive this computer, with no window open, until it is interrupted.
Result<int> run_remote_serve(const Invocation& invocation);

}  // namespace zelk::cli
