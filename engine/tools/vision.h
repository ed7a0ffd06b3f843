#pragma once
#include <variant>

#include "engine/tools/requests.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

inline constexpr std::string_view kVision = "vision";

// Has images described, for a model that takes none itself. The pass over a request's images offers it.
Tool vision_tool();

}  // namespace zelk::tools
