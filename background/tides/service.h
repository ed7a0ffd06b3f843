#pragma once
#include <string>

#include "base/error.h"

// The user's own systemd keeps the scheduler going while no window is open, from each login on.
namespace zelk::background {

std::string tides_service_path();
bool has_tides_service();
// Errors carry a sentence for people. A service that can't be started isn't there afterwards.
Result<void> install_tides_service();
Result<void> remove_tides_service();

}  // namespace zelk::background
