#pragma once
#include <vector>

#include "engine/config/mods/installed.h"
#include "engine/config/settings.h"

namespace zelk::config::mods {

// The connections that a mod declares, all of them or, with an error, none: its text says where and why.
Result<std::vector<Connection>> connections_of(const ModRef& mod);

// Adds the mods' connections to those of the settings, which win. A name that two mods claim is nobody's.
void add_connections(const ModSet& set, std::vector<Connection>& connections,
                     std::vector<SettingsProblem>& problems);

}  // namespace zelk::config::mods
