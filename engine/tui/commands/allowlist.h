#pragma once
#include <string_view>

namespace zelk::tui {

class AgentTab;
class Jobs;

// /allowlist: shows and changes what the settings allow unasked, for this workspace or everywhere.
void run_allowlist(std::string_view argument, Jobs& jobs, AgentTab& tab);

}  // namespace zelk::tui
