#pragma once
#include <optional>
#include <span>
#include <string_view>

#include "engine/policy/action.h"

namespace zelk::policy {

// Rules for tools of MCP servers: by the name that the model called and by the full one. Only an allow rule
// without wildcards allows; with them it asks.
std::optional<PermissionRule::Decision> mcp_rule_decision(std::span<const PermissionRule> rules,
                                                          const Action& action, const McpIdentity& tool);

// Whether a rule's name is one that providers' limits made of the tool's: cut after 64 bytes, or cut and
// numbered ("…_2").
bool is_shortened_mcp_name(std::string_view rule_name, std::string_view tool_name);

}  // namespace zelk::policy
