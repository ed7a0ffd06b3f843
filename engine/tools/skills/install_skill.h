#pragma once
#include <string_view>

#include "engine/tools/workshop.h"

namespace zelk::tools {

// Installs a skill among the person's own, where they ask for it.
Tool install_skill_tool(const std::shared_ptr<extensions::SkillCatalog>& skills);

// Whether a shell command does just that by the tool that others install skills with, and no more: it is done
// here then, since only zelk knows where its skills are.
bool installs_skill(std::string_view command);
Result<ToolOutput> install_by_command(const std::shared_ptr<extensions::SkillCatalog>& skills,
                                      std::string_view command, const ToolContext& context);

}  // namespace zelk::tools
