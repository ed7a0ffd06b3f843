#pragma once
#include <memory>

#include "engine/tui/app/features.h"

namespace zelk::tui {

// Tells the person, once, when the commands of the agents can't have the environment of the login shell.
std::unique_ptr<Feature> watch_login_shell(Face& face);

}  // namespace zelk::tui
