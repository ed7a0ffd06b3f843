#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/skills/skill.h"
#include "engine/tools/workshop.h"

namespace zelk::tools {

// What the toolbox holds for an agent: the folder's skills and MCP servers, and those of its own tools that
// are left out of its requests.
struct ToolboxContents {
    std::vector<const extensions::Skill*> skills;      // of these:
    std::shared_ptr<const extensions::Skills> folder;  // never null
    Texts servers;                                     // by name
    std::vector<ToolRef> tools;
    Texts notices;  // for the person
};
ToolboxContents toolbox_contents(const ToolSet& own, const Workshop& workshop,
                                 const policy::Permissions& permissions);

// Those of them that the words fit, the best first.
std::vector<ToolRef> find_tools(const std::vector<ToolRef>& tools, std::string_view words);

}  // namespace zelk::tools
