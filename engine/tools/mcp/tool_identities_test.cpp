/*
 * Checks that the stored text alone is enough to name a tool: it is built from nothing, compared
 * with the exact JSON, read back and turned into a title with no tools of the session's own.
 */
#include "engine/tools/mcp/tool_identities.h"

#include <gtest/gtest.h>

#include "engine/tools/wording/titles.h"

namespace zelk::tools {
namespace {

TEST(McpToolIdentities, NameAToolWhoseServerIsGone) {
    const auto first = remember_tool("", "mcp_github_search", {"github", "search", ""});
    ASSERT_TRUE(first && *first);
    EXPECT_EQ(**first, R"({"mcp_github_search":{"server":"github","tool":"search","title":null}})");
    // An empty title is written as null and must read back as equal, or the same call would be
    // stored again.
    EXPECT_EQ(remember_tool(**first, "mcp_github_search", {"github", "search", ""}).value(), std::nullopt);
    const auto renamed = remember_tool(**first, "mcp_github_search", {"github", "search", "Find \x1b"});
    ASSERT_TRUE(renamed && *renamed);

    const ToolSet tools = with_remembered(nullptr, **first);
    ASSERT_TRUE(tools);
    const ToolCall call{.id = "1", .name = "mcp_github_search", .arguments_json = "{}"};
    EXPECT_EQ(call_title(&tools->at(0), call, "/", When::done), "Used Github to search");
    // The numeric title spoils the text, so own comes back, here null.
    EXPECT_EQ(with_remembered(nullptr, R"({"a":{"server":"x","tool":"y","title":5}})"), nullptr) << "damaged";
}

}  // namespace
}  // namespace zelk::tools
