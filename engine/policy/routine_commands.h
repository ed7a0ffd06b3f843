#pragma once
#include <string>

#include "engine/policy/command_line.h"

namespace zelk::policy {

// Commands of everyday development that run unasked in auto mode: versions, `which`, and the project's own
// install, test and run commands, with options that change nothing about what they run. Those of git run by a
// plan (direct_plan.h), or are reviewed.
bool is_routine_command(const CommandLine& command, const std::string& folder);

}  // namespace zelk::policy
