#pragma once
#include <string>
#include <vector>

#include "engine/config/context_limits.h"
#include "engine/extensions/mcp/catalog/tool_search.h"
#include "engine/extensions/skills/skill.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

// What a search of the toolbox found: the best of each kind.
struct ToolboxFindings {
    std::vector<const extensions::Skill*> skills;
    uint64_t all_skills{};  // that fit, with those which aren't here
    extensions::mcp::ToolsFound mcp;
    std::string mcp_error;       // servers' tools couldn't be searched
    std::vector<ToolRef> tools;  // the agent's own
    bool one_server{};           // only its tools were looked through: they come in pages
};

// The same as JSON for the model: each tool with its arguments, within the limits. The last ones of a server
// lose their arguments first, then their place.
struct ToolboxAnswer {
    std::string text, notice;  // the second for the person: what was cut or left out, a line each
};
ToolboxAnswer search_answer(const ToolboxFindings& findings, const config::ContextLimits& limits,
                            uint64_t most_output);

}  // namespace zelk::tools
