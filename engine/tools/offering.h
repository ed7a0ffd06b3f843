#pragma once
#include <span>
#include <string_view>

#include "engine/config/settings.h"
#include "engine/policy/action.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

// Whatever it is asked; with full access nothing is.
bool is_denied(const Tool& tool, std::span<const policy::PermissionRule> rules, PermissionMode mode);

// Where the model finds one of its agent's own tools: in each request, or in the toolbox when it needs it.
// What the rules deny whatever it is asked is nowhere.
enum class Offered { nowhere, in_request, in_toolbox };
Offered where_offered(const Tool& tool, const config::Settings* settings,  // null: none move
                      std::span<const policy::PermissionRule> rules, PermissionMode mode);

}  // namespace zelk::tools
