#pragma once
#include <string_view>

namespace zelk::policy {

// Commands of everyday development that run unasked in auto mode: versions, `which`, and the project's own
// install, test and run commands. Those of git run by a plan (direct_plan.h), or are reviewed.
bool is_routine_command(std::string_view command);

}  // namespace zelk::policy
