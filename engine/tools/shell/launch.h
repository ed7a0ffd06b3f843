#pragma once
#include <optional>
#include <string>
#include <vector>

#include "engine/config/agent_environment.h"
#include "engine/policy/action.h"
#include "engine/tools/shell/command_session.h"
#include "engine/tools/shell/login_shell.h"

namespace zelk::tools::shell {

struct Launch {
    policy::CommandAction action;
    config::AgentIdentity identity;
    std::optional<std::chrono::milliseconds> time;  // from now on, waits for the login shell included
    // Of the start-up files that the approval was given for; none: nobody was asked.
    std::optional<uint64_t> approved_generation;
    std::shared_ptr<terminal::LiveTerminal> terminal;  // for one that a person could type into
    std::optional<std::chrono::milliseconds> grace;    // it ends something elsewhere, which takes so long
};

// Runs a command the way that its action says: without a shell, in a clean one, or in one as the user's
// start-up files make it.
Result<CommandEnd> launch(const Launch& what, LoginShell& login, const CommandHooks& hooks,
                          const Cancel& stop, const Cancel& force);

}  // namespace zelk::tools::shell
