#pragma once
#include <optional>
#include <span>
#include <string_view>

#include "engine/policy/action.h"

namespace zelk::policy {

// What the settings' rules say of one target of an action: the last rule that matches decides. An allow rule
// for commands matches only what can be read with certainty as that one command; ask and deny rules also
// match a command that another one starts.
struct RuleContext {
    std::string_view workspace;
    // On the way to the target, for changes of files; ask and deny rules may name these too.
    std::span<const std::string> folders{};
    // Where an allow rule must lead by its name: one that allows everything doesn't mean Zelk's own files.
    std::string_view own_place{};
};
std::optional<PermissionRule::Decision> rule_decision(std::span<const PermissionRule> rules,
                                                      const Action& action, std::string_view target,
                                                      const RuleContext& context);
// That rule; not for the tools of servers.
const PermissionRule* deciding_rule(std::span<const PermissionRule> rules, const Action& action,
                                    std::string_view target, const RuleContext& context);

bool names_tool(const PermissionRule& rule, const Action& action);

// Whether the tool is denied as a whole, whatever it is asked to do.
bool is_tool_denied(std::span<const PermissionRule> rules, const Action& action);

// Whether an earlier "always" of this session covers the target. `itself`: one for a folder above doesn't.
enum class GrantScope { any, itself };
bool is_granted(std::span<const Grant> grants, const Action& action, std::string_view target,
                GrantScope scope = GrantScope::any);

// A grant for one target of the action, or for everything below a folder ("/src/**").
Grant grant_for(const Action& action, std::string_view target);
Grant grant_below(std::string_view kind, std::string_view folder);

// A pattern for paths and other values: `*`, `?`, and `/src/**` for a folder with all that is in it.
bool matches_value(std::string_view pattern, std::string_view value);

}  // namespace zelk::policy
