#pragma once
#include <string_view>

#include "engine/config/settings_change.h"

namespace zelk::tui {

class AgentTab;
class Jobs;

// Keeps a choice for later sessions; the running one has it already. Says so when that failed, and when new
// sessions in this folder will take another value all the same.
void save_setting(Jobs& jobs, AgentTab& tab, std::string_view about, config::UserChange change);

}  // namespace zelk::tui
