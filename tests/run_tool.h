#pragma once
#include <string>

#include "engine/tools/tool.h"

namespace zelk::test {

// One call as a turn makes it, allowed at once: what the model gets, refusals as failed outputs.
tools::ToolOutput run_tool(const tools::Tool& tool, const std::string& workspace_root,
                           const std::string& arguments_json, sessions::OpenSession* session = nullptr);

}  // namespace zelk::test
