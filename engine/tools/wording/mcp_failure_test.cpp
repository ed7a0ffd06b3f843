/*
 * Runs mcp_failure over a table of outputs and compares the whole sentence it gives. The rows
 * cover results in JSON and in a frame, plain text, protocol errors with whole, broken-off and
 * unreadable data, and rejected arguments in both formats.
 */
#include "engine/tools/wording/mcp_failure.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

TEST(McpFailure, IsWhatTheServerSaid) {
    struct Case {
        std::string_view output, reason;
    };
    // The image has no text and is passed over, and the line break with the space behind it comes
    // out as one space.
    constexpr std::string_view kRecord =
        R"({"server":"s","tool":"t","result":{"content":[{"type":"image"},{"text":"No\n such repo"}]}})";
    // stored_bytes stands between the handle and the end of the tag, so the frame has to be
    // recognised without a fixed opening.
    constexpr std::string_view kFramed =
        "<tool_result_preview handle=\"h\" stored_bytes=\"9\">\n{\"error\":{\"message\":\"Too long\"}}\n"
        "</tool_result_preview>\n<tool_result_handle>h</tool_result_handle>\nFull result is stored";
    for (const Case& c : {
             Case{kRecord, "No such repo"},
             Case{kFramed, "Too long"},
             Case{"it broke", "it broke"},
             Case{"MCP protocol error 5: x; data=[1,2]", "MCP protocol error 5: x"},
             Case{"MCP protocol error 5: x; data=not json", "MCP protocol error 5: x; data=not json"},
             Case{"MCP protocol error 5: x; data=[1,2\n... [tool result truncated for t: original 9 bytes; "
                  "cap "
                  "is 9 bytes]\n",
                  "MCP protocol error 5: x"},
             Case{"MCP protocol error -32602: bad", "the server rejected the call's parameters (-32602)"},
             Case{"MCP protocol error -32602: validating /properties/a/properties/b: type: 5 has type "
                  "\"integer\", want \"string\"",
                  "arguments rejected: a.b is an integer, the schema wants a string"},
             Case{
                 R"(MCP protocol error -32602: [{"expected":"string","path":["items",0,"name"]},{"path":[]},)"
                 R"({"expected":"object","received":"array","path":[]}])",
                 "arguments rejected: items[0].name must be a string; the arguments object is an array, the "
                 "schema wants an object"},
         })
        EXPECT_EQ(mcp_failure(c.output), c.reason) << c.output;
}

}  // namespace
}  // namespace zelk::tools
