// Runs one tool as a turn does, to look at its output or measure it:
//     run_tool grep_files '{"pattern":"TODO","mode":"count"}' [FOLDER]
#include <fmt/format.h>

#include "base/files/resolve_path.h"
#include "engine/tools/workshop.h"
#include "tests/run_tool.h"

int main(int count, char** words) {
    using namespace zelk;
    if (count < 3) return fmt::print(stderr, "run_tool NAME ARGUMENTS [FOLDER]\n"), 2;
    auto folder = resolve_path("/", count > 3 ? words[3] : *current_folder());
    if (!folder) return fmt::print(stderr, "{}: {}\n", words[3], folder.error().name), 2;
    auto known = tools::built_in_tools(tools::make_workshop({}));
    for (const tools::Tool& tool : *known) {
        if (tool.definition.name != words[1]) continue;
        ToolResult result = test::run_tool(tool, *folder, words[2]).result;
        fmt::print("{}", result.output);
        return result.failed ? 1 : 0;
    }
    return fmt::print(stderr, "no tool {}\n", words[1]), 2;
}
