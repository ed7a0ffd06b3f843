/*
 * Collects the built-in tools, each from its own factory, into one list that is shared and
 * read-only once returned; the order of the push_back calls is the order the model sees.
 */
#include "engine/tools/registry.h"

#include "engine/tools/ask_user.h"
#include "engine/tools/files/edit_tools.h"
#include "engine/tools/files/read_file.h"
#include "engine/tools/results/read_result.h"
#include "engine/tools/search/search_tools.h"
#include "engine/tools/shell/shell_tool.h"

namespace zelk::tools {

std::shared_ptr<const std::vector<Tool>> built_in_tools(const std::string& /*workspace_root*/) {
    auto tools = std::make_shared<std::vector<Tool>>();
    tools->push_back(glob_files_tool());
    tools->push_back(grep_files_tool());
    tools->push_back(read_file_tool());
    tools->push_back(write_file_tool());
    tools->push_back(edit_file_tool());
    tools->push_back(shell_tool());
    tools->push_back(read_tool_result_tool());
    tools->push_back(folder_tree_tool());
    tools->push_back(ask_user_question_tool());
    return tools;
}

}  // namespace zelk::tools
