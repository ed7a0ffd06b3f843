#pragma once
#include <string>
#include <string_view>

#include "app/state/app_state.h"

// What git says of the folder that is worked in.
namespace zelk::app {

// Looks again, behind the scenes. Several wishes in a row are one.
void refresh_folder(App& app);

void choose_branch(App& app, std::string_view branch);
void begin_branch(App& app, std::string_view typed_name);  // "Fix login!" begins zelk/fix-login

std::string branch_name(std::string_view typed);  // empty: nothing is left of it

// All that is known to have changed there, as one commit. `commit_status` tells how it goes.
void commit_changes(App& app, std::string_view message);

}  // namespace zelk::app
