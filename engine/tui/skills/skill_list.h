#pragma once
#include <string>

#include "engine/extensions/skills/skill.h"
#include "engine/tui/menus/list_view.h"

namespace zelk::tui {

// A folder's skills with what they are for and where they come from, which are their tabs. What fits as well
// as others stands in the order of its source: the person's own skills, the project's, mods', other agents'.
ListView skill_list(const extensions::Skills& skills);

}  // namespace zelk::tui
