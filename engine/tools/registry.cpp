#include "engine/tools/registry.h"

#include "engine/tools/files/edit_tools.h"
#include "engine/tools/files/read_file.h"
#include "engine/tools/results/read_result.h"

namespace zelk::tools {

std::shared_ptr<const std::vector<Tool>> built_in_tools(const std::string& /*workspace_root*/) {
    auto tools = std::make_shared<std::vector<Tool>>();
    tools->push_back(read_file_tool());
    tools->push_back(write_file_tool());
    tools->push_back(edit_file_tool());
    tools->push_back(read_tool_result_tool());
    return tools;
}

}  // namespace zelk::tools
