#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

// /workspace: shows and changes the folders in which the agents may work besides the first one.
void run_workspace(Face& face, std::string_view argument);

// /undo: takes back what the agent's file tools did last.
void run_undo(Face& face, std::string_view);

}  // namespace zelk::tui
