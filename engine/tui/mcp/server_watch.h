#pragma once
#include <memory>

#include "engine/tui/app/features.h"

namespace zelk::tui {

// Connects to the folder's servers once a session is open, and says which of them need the person.
std::unique_ptr<Feature> watch_servers(Face& face);

}  // namespace zelk::tui
