/*
 * Checks both readings of a toolbox call side by side: the call it resolves to, and the MCP tool
 * it names.
 */
#include "engine/tools/toolbox_calls.h"

#include <gtest/gtest.h>

#include "engine/tools/workshop.h"

namespace zelk::tools {
namespace {

TEST(ToolboxCalls, StandForCallsOfOtherTools) {
    auto tools = built_in_tools(make_workshop({}));
    struct Case {
        std::string arguments, call, mcp;
    };
    // An empty `call` means that nothing is resolved. Arguments in a string come out as the JSON
    // inside it, and missing ones as {}. "mcp_a_b" needn't exist to be named, as only the start of
    // the name is looked at.
    for (const Case& c : {
             Case{R"({"run":"read_file","arguments":{"path":"a"}})", R"(read_file {"path":"a"})", ""},
             Case{R"({"run":"read_file","arguments":"{\"path\":1}"})", R"(read_file {"path":1})", ""},
             Case{R"({"run":"read_file"})", "read_file {}", ""},
             Case{R"({"run":"read_file","arguments":"[]"})", "", ""},
             Case{R"({"run":"read_file","search":"x"})", "", ""},  // lists, runs nothing
             Case{R"({"run":"toolbox"})", "", ""},
             Case{R"({"run":"mcp_a_b"})", "", "mcp_a_b"},
             Case{R"({"open":"mcp_a_b"})", "", "mcp_a_b"},
             Case{R"({"open":"read_file"})", "", ""},
         }) {
        ToolCall call{.name = "toolbox", .arguments_json = c.arguments};
        auto resolved = resolve_toolbox_call(*tools, call);
        // Name and arguments are joined by a space, so one comparison covers both.
        EXPECT_EQ(resolved ? resolved->name + " " + resolved->arguments_json : "", c.call) << c.arguments;
        EXPECT_EQ(mcp_tool_of(call), c.mcp) << c.arguments;
    }
}

}  // namespace
}  // namespace zelk::tools
