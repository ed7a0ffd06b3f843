#include "engine/tools/wording/titles.h"

#include <gtest/gtest.h>

#include "engine/tools/workshop.h"

namespace zelk::tools {
namespace {

TEST(Titles, SayInOneLineWhatACallDoes) {
    auto tools = built_in_tools(make_workshop({}));
    struct Case {
        std::string name, arguments, now, done;
    };
    for (const Case& c : {
             Case{"read_file", R"({"path":"/project/src/a.c"})", "Reading src/a.c", "Read src/a.c"},
             Case{"write_file", R"({"path":" /skills/x/SKILL.md/ "})", "Writing /skills/x",
                  "Wrote /skills/x"},
             Case{"edit_file", R"({"path":"a\n\u001bb"})", "Editing a \\x1bb", "Edited a \\x1bb"},
             Case{"read_file", R"({"path":7})", "Reading file", "Read file"},
             Case{"read_file", R"([1,2])", "Trying read_file with arguments zelk can't read",
                  "Completed tool call"},
             Case{"read_tool_result", R"({"request":{"handle":"M12"}})", "Opening earlier conversation",
                  "Opened earlier conversation"},
             Case{"read_tool_result", R"({"handle":"zelk-command-replay-1-2.bin","query":"x"})",
                  "Searching command output", "Searched command output"},
             Case{"fly\x1b", "{}", "Trying a tool zelk doesn't have: fly\\x1b", "Used fly\\x1b"},
         }) {
        const Tool* tool = nullptr;
        for (const Tool& each : *tools)
            if (each.definition.name == c.name) tool = &each;
        ToolCall call{.name = c.name, .arguments_json = c.arguments};
        EXPECT_EQ(call_title(tool, call, "/project"), c.now);
        EXPECT_EQ(call_title(tool, call, "/project", When::done), c.done);
    }
}

}  // namespace
}  // namespace zelk::tools
