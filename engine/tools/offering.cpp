/*
 * Decides whether the model gets a tool at all, and whether it comes with each request or from the
 * toolbox. where_offered asks is_denied first, so settings can't move a denied tool into the
 * toolbox.
 */
#include "engine/tools/offering.h"

#include "engine/config/words.h"
#include "engine/policy/rules.h"
#include "engine/policy/target.h"
#include "engine/tools/vision.h"

namespace zelk::tools {

bool is_denied(const Tool& tool, std::span<const policy::PermissionRule> rules, PermissionMode mode) {
    const std::string& name = tool.definition.name;
    if (mode == PermissionMode::full_access || name == "web_fetch")
        return false;  // its rules are about sites
    // Rules that deny the shell take the monitor away too, since it is judged under that name.
    const std::string& judged = name == "monitor" ? std::string("shell") : name;
    const policy::Action any{.tool = judged, .kind = std::string(policy::kind_of_tool(judged))};
    return policy::is_tool_denied(rules, any);
}

Offered where_offered(const Tool& tool, const config::Settings* settings,
                      std::span<const policy::PermissionRule> rules, PermissionMode mode) {
    const std::string& name = tool.definition.name;
    // Who needs that one gets it with the images of a request.
    if (name == kVision || is_denied(tool, rules, mode)) return Offered::nowhere;
    // Tools of the host group stay in the request even when the settings list them as on demand.
    const bool moves = tool.group != Tool::Group::host && settings && config::is_on_demand(*settings, name);
    return moves ? Offered::in_toolbox : Offered::in_request;
}

}  // namespace zelk::tools
