#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk ask`: one request without a terminal face.
Result<int> run_ask(const Invocation& invocation);

}  // namespace zelk::cli
