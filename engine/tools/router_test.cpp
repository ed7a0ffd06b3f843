/*
 * Runs the router against the built-in tools: first what prepare_call answers when a call can or
 * cannot be prepared, then how a toolbox request becomes a direct call or yields the name of an
 * mcp_ tool.
 */
#include "engine/tools/router.h"

#include <gtest/gtest.h>

#include "engine/tools/registry.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

TEST(Router, PreparesCallsOrSaysWhyNot) {
    test::TempFolder folder;
    ToolContext context{.workspace_root = folder.path(), .cwd = folder.path()};
    auto tools = built_in_tools(folder.path());
    // A refusal is a value, not an error: the result holds a string in place of a prepared call.
    // The empty string here means that there was no refusal.
    auto refusal = [&](std::string name, std::string arguments) {
        auto prepared = prepare_call(*tools, {.name = name, .arguments_json = arguments}, context);
        auto* text = std::get_if<std::string>(&prepared.value());
        return text ? *text : "";
    };
    EXPECT_EQ(refusal("read_file", R"({"file_path":"a"})"), "");  // repaired
    EXPECT_EQ(refusal("\"fly\"", "{}"), "unknown tool: &quot;fly&quot;");
    EXPECT_EQ(refusal("mcp_a_b", "{}"),
              "mcp_a_b is not one of the tools in this request. Open it with toolbox to see its arguments, "
              "then call "
              "toolbox with run: \"mcp_a_b\" and those arguments.");
}

TEST(Router, SeesThroughTheToolbox) {
    auto tools = built_in_tools("/");
    // `call` is the resolved name and its arguments with a space between, empty when nothing
    // resolves; `mcp` is what mcp_tool_of gives for the same request.
    struct Case {
        std::string arguments, call, mcp;
    };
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
        // The arguments are compared as text, so they must come through byte for byte.
        EXPECT_EQ(resolved ? resolved->name + " " + resolved->arguments_json : "", c.call) << c.arguments;
        EXPECT_EQ(mcp_tool_of(call), c.mcp) << c.arguments;
    }
}

}  // namespace
}  // namespace zelk::tools
