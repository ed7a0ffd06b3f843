#pragma once
#include <functional>
#include <string>

#include "base/error.h"

namespace zelk::extensions::mcp {

// The owner: runs servers for all engines of a state folder and build, until half a second after the last of
// them has gone. Answers at once when another one does so already. `listens` is called once it can be found.
Result<void> own_servers(const std::string& state_folder, const std::function<void()>& listens);

// The same as a process of its own, which leaves the one that started it.
[[noreturn]] void run_owner_process(const std::string& state_folder);

}  // namespace zelk::extensions::mcp
