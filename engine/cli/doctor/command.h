#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk doctor AREA…`: checks what is named and nothing else, and says what helps.
Result<int> run_doctor(const Invocation& invocation);

}  // namespace zelk::cli
