#pragma once
#include <memory>
#include <string>
#include <vector>

#include "engine/tools/tool.h"

namespace zelk::tools {

// The tools that come with the program, in the order in which the model sees them. They share what lasts
// longer than one call: running commands, the shell's environment, the results that were shown. Made once for
// each session.
std::shared_ptr<const std::vector<Tool>> built_in_tools(const std::string& workspace_root);

}  // namespace zelk::tools
