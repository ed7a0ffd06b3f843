#pragma once
#include <string>

namespace zelk::tui {

class AgentTab;
class Jobs;

// /status: a notice with what the session runs with: its model, credential, permissions and limits. It comes
// when the credential was looked up.
void show_status(Jobs& jobs, AgentTab& tab);

}  // namespace zelk::tui
