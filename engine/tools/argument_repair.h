#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/tools/tool.h"

namespace zelk::tools {

// Models often send arguments that are almost right: all of them as one string or inside a wrapper, a field
// under another common name, a number as text, an explanation that nobody asked for. The arguments as they
// were meant, when that makes them fit the tool's schema; nothing when they fit already, or can't be made to.
// Broken JSON is never guessed at.
std::optional<std::string> repair_arguments(const Tool& tool, const std::string& arguments_json,
                                            std::string_view model = {});

}  // namespace zelk::tools
