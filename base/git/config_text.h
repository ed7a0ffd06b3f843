#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "base/git/config.h"

namespace zelk::git {

// The entries of one configuration file; nothing when its syntax is broken anywhere.
std::optional<std::vector<GitConfigEntry>> parse_git_config(std::string_view text);

}  // namespace zelk::git
