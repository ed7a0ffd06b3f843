#pragma once
#include <cstdint>
#include <string_view>

namespace zelk::policy {

// What a command means depends on what the user's start-up files make of the shell. A session's grants for
// commands hold for the environment that they were given in.
uint64_t shell_environment_generation();

// The files changed ("startup_files_changed") or the environment was read anew ("user_reload",
// "agent_reload"). Only the first time counts: later grants were given by somebody who knew of changes.
void note_shell_environment_change(std::string_view why);

}  // namespace zelk::policy
