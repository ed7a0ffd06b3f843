#pragma once
#include <string>

#include "engine/config/settings.h"

namespace zelk::cli {

// What a command says of a problem with the settings before it goes on: "warning: …", "note: …", or, behind
// `usual`, what is ignored and why.
std::string settings_notice(const config::SettingsProblem& problem, std::string_view usual = {});

}  // namespace zelk::cli
