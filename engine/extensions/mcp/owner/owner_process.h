#pragma once
#include <string>

namespace zelk::extensions::mcp {

// The owner, a process of its own, which leaves the one that started it: runs servers for all engines of a
// state folder and build, until half a second after the last of them has gone. Ends at once when another one
// does so already.
[[noreturn]] void run_owner_process(const std::string& state_folder);

}  // namespace zelk::extensions::mcp
