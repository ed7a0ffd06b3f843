#pragma once
#include <vector>

#include "engine/sessions/list/hosts.h"
#include "engine/tui/updates/relaunch.h"

namespace zelk::tui {

struct Face;

// What a terminal had open beside a session, when it had it last, comes back as agents beside it.
void bring_back_others(Face& face, const sessions::SessionsBeside& beside);

// All agents of the version before this one, each in its place. They stay as long as the program runs.
void bring_back_left(Face& face, const std::vector<LeftAgent>& left);

}  // namespace zelk::tui
