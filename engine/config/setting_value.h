#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/config/settings.h"

namespace zelk::config {

// The value that a run uses for a dotted key, as JSON; empty when none is set and there is no default.
// Nothing for a key that isn't asked for this way, such as `permission` or a shortcut that is bound: those
// are in their files.
std::optional<std::string> setting_value(const Settings& settings, std::string_view key);

}  // namespace zelk::config
