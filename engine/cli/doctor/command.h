#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk doctor AREA…`: checks what is named and nothing else. So far the saved sessions.
Result<int> run_doctor(const Invocation& invocation);

}  // namespace zelk::cli
