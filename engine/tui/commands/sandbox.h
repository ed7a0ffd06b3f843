#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

// /sandbox setup: asks the agent to help choose where remote commands run.
void run_sandbox(Face& face, std::string_view argument);

}  // namespace zelk::tui
