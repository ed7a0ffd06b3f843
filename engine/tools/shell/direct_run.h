#pragma once
#include <string>

#include "engine/config/agent_environment.h"
#include "engine/policy/direct_plan.h"
#include "engine/tools/shell/command_session.h"

namespace zelk::tools::shell {

// Runs the plan's programs without a shell, each with its words as they are and an environment that says
// nothing of the user's but where git's settings are. InvalidDirectPlan, DirectExecutableUnavailable,
// CancelledBeforeExecution.
Result<CommandEnd> run_plan(const policy::DirectPlan& plan, const std::string& cwd,
                            const config::AgentIdentity& identity, const CommandLimits& limits,
                            const CommandHooks& hooks);

}  // namespace zelk::tools::shell
