#include "engine/tools/workshop.h"

#include <algorithm>

#include "engine/policy/rules.h"
#include "engine/policy/target.h"
#include "engine/tools/ask_user.h"
#include "engine/tools/files/edit_tools.h"
#include "engine/tools/files/read_file.h"
#include "engine/tools/results/read_result.h"
#include "engine/tools/search/search_tools.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/shell/login_shell.h"
#include "engine/tools/shell/shell_tool.h"

namespace zelk::tools {
namespace {

// With full access rules don't count.
bool is_offered(const Tool& tool, const policy::Permissions& permissions) {
    if (permissions.mode == PermissionMode::full_access) return true;
    const std::string& name = tool.definition.name;
    const policy::Action any{.tool = name, .kind = std::string(policy::kind_of_tool(name))};
    return !policy::is_tool_denied(permissions.rules, any);
}

}  // namespace

ToolRef find_tool(const ToolSet& set, std::string_view name) {
    if (!set) return nullptr;
    auto found = std::ranges::find(
        *set, name, [](const Tool& tool) -> const std::string& { return tool.definition.name; });
    return found == set->end() ? nullptr : ToolRef(set, &*found);
}

Workshop make_workshop(std::shared_ptr<const config::ActiveSettings> settings, const Workshop& beside) {
    return {.login = beside.login ? beside.login : std::make_shared<shell::LoginShell>(),
            .settings = std::move(settings),
            .jobs = std::make_shared<shell::Jobs>()};
}

ToolSet built_in_tools(const Workshop& workshop) {
    auto tools = std::make_shared<std::vector<Tool>>();
    tools->push_back(glob_files_tool());
    tools->push_back(grep_files_tool());
    tools->push_back(read_file_tool());
    tools->push_back(write_file_tool());
    tools->push_back(edit_file_tool());
    tools->push_back(shell_tool(workshop));
    tools->push_back(read_tool_result_tool());
    tools->push_back(folder_tree_tool());
    tools->push_back(ask_user_question_tool());
    return tools;
}

ToolSet tools_of_step(const ToolSet& own, const Workshop& /*workshop*/,
                      const policy::Permissions& permissions, const ToolSet& last) {
    auto offered = [&](const Tool& tool) { return is_offered(tool, permissions); };
    if (!own || permissions.rules.empty() || std::ranges::all_of(*own, offered)) return own;
    auto some = std::make_shared<std::vector<Tool>>();
    std::ranges::copy_if(*own, std::back_inserter(*some), offered);
    const bool same = last && std::ranges::equal(*some, *last, {}, &Tool::definition, &Tool::definition);
    return same ? last : some;
}

Result<ToolRef> look_up_tool(const ToolSet& own, const Workshop& /*workshop*/, std::string_view name,
                             const Cancel& /*cancel*/) {
    return find_tool(own, name);
}

}  // namespace zelk::tools
