#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

Result<int> run_sessions_convert(const Invocation& invocation);  // `zelk sessions convert`

}  // namespace zelk::cli
