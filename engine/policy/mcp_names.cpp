/*
 * Settles which permission rule speaks for a call of an MCP tool. Rules are tried from the last to
 * the first, against the name that was called and the full one built from server and tool, and the
 * first that fits ends the search. Rules that deny or ask also fit a cut or numbered form of the
 * built name; an allow rule gains nothing from such a likeness.
 */
#include "engine/policy/mcp_names.h"

#include "base/text/glob.h"
#include "base/text/hex.h"
#include "engine/policy/rules.h"
#include "engine/policy/target.h"

namespace zelk::policy {
namespace {

using Decision = PermissionRule::Decision;
constexpr size_t kLongestName = 64;  // that providers take

// Cut with a hash behind it, which stands for nothing but itself.
bool is_hashed_mcp_name(std::string_view name) {
    // 21 is the least that holds "mcp_", an underscore and 16 hex digits: 4 + 1 + 16.
    if (name.size() < 21 || name.size() > kLongestName || !name.starts_with("mcp_")) return false;
    return name[name.size() - 17] == '_' && is_hex(name.substr(name.size() - 16), 16);
}

}  // namespace

bool is_shortened_mcp_name(std::string_view rule_name, std::string_view tool_name) {
    if (rule_name.size() > kLongestName || !rule_name.starts_with("mcp_")) return false;
    if (tool_name.size() > kLongestName && rule_name == tool_name.substr(0, kLongestName)) return true;
    if (is_hashed_mcp_name(rule_name)) return false;
    size_t mark = rule_name.rfind('_');
    std::string_view number = rule_name.substr(mark + 1);
    if (mark < 5 || number.empty() || number[0] == '0' || number == "1" ||
        number.find_first_not_of("0123456789") != std::string_view::npos)
        return false;
    // The number takes its room from the tool's name: before "_2" stand at most 64 - 1 - 1 = 62
    // bytes of it, before "_10" 61. A shorter name is compared whole.
    return rule_name.substr(0, mark) == tool_name.substr(0, kLongestName - 1 - number.size());
}

std::optional<Decision> mcp_rule_decision(std::span<const PermissionRule> rules, const Action& action,
                                          const McpIdentity& tool) {
    const std::string built = mcp_tool_name(tool.server, tool.tool);
    const std::string& called = action.tool.empty() || !tool.selected_by.empty() ? built : action.tool;
    for (size_t i = rules.size(); i-- > 0;) {
        const PermissionRule& rule = rules[i];
        const bool selected = !tool.selected_by.empty();
        if (selected && !wildcard_match(rule.tool, tool.selected_by)) continue;
        const std::string& names = selected ? rule.pattern : rule.tool;
        auto matches = [&](const std::string& name) {
            return (selected || wildcard_match(rule.tool, name)) && matches_value(rule.pattern, name);
        };
        const bool by_call = matches(called);
        if (rule.decision == Decision::allow) {
            if (!by_call && !matches(built)) continue;
            // An allow rule that fits just the built name, or has a wildcard, still ends the
            // search, with a question; the rules before it are not reached.
            return by_call && names.find_first_of("*?") == std::string::npos ? Decision::allow
                                                                             : Decision::ask;
        }
        if (by_call || matches(built) || is_shortened_mcp_name(names, built)) return rule.decision;
    }
    return std::nullopt;
}

}  // namespace zelk::policy
