/*
 * Checks which tool entries are refused, how model-facing names are made and kept, and what the
 * catalog says of tools it can't offer. The first two tests work on text and a name table alone;
 * the catalog tests start real child processes, one that lists its tools and one that stays
 * silent.
 */
#include "engine/extensions/mcp/catalog/catalog.h"

#include <gtest/gtest.h>

#include "tests/built_program.h"

namespace zelk::extensions::mcp {
namespace {

TEST(McpToolEntry, HasLimits) {
    auto error = [](const std::string& json) {
        auto entry = read_tool_entry(json);
        return entry ? std::string_view() : entry.error().name;
    };
    // Begins with a comma and closes the outer object, so the cases that append it leave theirs
    // open.
    const std::string schema = R"(,"inputSchema":{"type":"object"}})";
    EXPECT_EQ(error(R"({"name":"a","description":"d")" + schema), "");
    EXPECT_EQ(error(R"({"name":")" + std::string(257, 'a') + "\"" + schema), "InvalidTool");
    EXPECT_EQ(error(R"({"name":"a","inputSchema":{"type":"array"}})"), "InvalidSchema");
    EXPECT_EQ(
        error(
            R"({"name":"a","inputSchema":{"type":"object","$schema":"http://json-schema.org/draft-07/schema##"}})"),
        "");
    EXPECT_EQ(
        error(
            R"({"name":"a","inputSchema":{"type":"object","$schema":"http://json-schema.org/draft-04/schema"}})"),
        "UnsupportedDialect");
    // A hint of the wrong type costs the whole tool, not just the hint.
    EXPECT_EQ(error(R"({"name":"a","annotations":{"readOnlyHint":"yes"})" + schema), "InvalidTool");
    // The brackets are balanced and sit in an unknown field, so depth alone is what gets refused.
    EXPECT_EQ(error(R"({"name":"a","x":)" + std::string(200, '[') + std::string(200, ']') + schema),
              "NestingTooDeep");
    // One 0 and 4096 more make 4097 values, all on one level: here width is refused, not depth.
    std::string wide = R"({"name":"a","inputSchema":{"type":"object","enum":[0)";
    for (int i = 0; i < 4096; ++i) wide += ",0";
    EXPECT_EQ(error(wide + "]}}"), "SchemaLimitExceeded");
}

TEST(McpToolNames, AreShortUniqueAndStay) {
    // A table of its own, so names given out elsewhere in the process can't affect the results.
    ToolNames names;
    const std::vector<std::string> servers{"git", "git_hub", "github", "my.server", "files"};
    auto name = [&](std::string_view server, std::string_view tool) {
        return names
            .name(server, tool, servers, [](std::string_view other) { return other == "mcp_files_taken"; })
            .value();
    };
    EXPECT_EQ(name("files", "read"), "mcp_files_read");
    EXPECT_EQ(name("github", "search"), "mcp_github_search");
    // In each pair the plain name won't do: "git" with "hub_x" and "git_hub" with "x" would both
    // be mcp_git_hub_x, one name is reserved, and the others hold a dot, a space or nothing.
    for (auto [server, tool] : std::initializer_list<std::pair<const char*, const char*>>{{"git", "hub_x"},
                                                                                          {"git_hub", "x"},
                                                                                          {"my.server", "a"},
                                                                                          {"files", "taken"},
                                                                                          {"files", "a b"},
                                                                                          {"files", ""}}) {
        const std::string hashed = name(server, tool);
        EXPECT_NE(hashed, plain_tool_name(server, tool)) << server << tool;
        EXPECT_LE(hashed.size(), 64u);
        // Asking again must give the same name, not treat the first answer as a clash.
        EXPECT_EQ(name(server, tool), hashed);
        EXPECT_EQ(names.owner(hashed)->tool, tool);
        EXPECT_TRUE(may_belong_to(hashed, server));
    }
    // "mcp_files_" has 10 characters, so with 60 more the plain name would be 70 and has to be
    // shortened.
    EXPECT_EQ(name("files", std::string(60, 'x')).size(), 64u);
    // The server's name must end at a separator; sharing the first letters is not enough.
    EXPECT_FALSE(may_belong_to("mcp_githubx_search", "github"));
}

TEST(McpCatalog, TellsOnceOfAToolWhoseNameIsTaken) {
    const ServerConfig config{.name = "taken", .command = {test::built_program("mcp_server")}};
    const std::shared_ptr<Servers> servers = Servers::start(resolve_servers({config}, "/"), {}).value();
    // Waits for the list first, because take_left_out() reads what is known and asks no server.
    ASSERT_TRUE(servers->tools("taken", {}, Cancel::never()));
    // The fallback adds 16 hex digits of a hash over the server's length, server and tool.
    // Reserving it along with the plain name leaves the tool no name at all.
    const std::string plain = "mcp_taken_echo",
                      longer = plain + "_" + hex(sha256("5:takenecho")).substr(0, 16);
    Catalog without(servers, {plain, longer});
    EXPECT_EQ(
        without.take_left_out(),
        "zelk left out taken's tool echo: the name zelk would give it already names another tool, so the "
        "model can't use it.");
    EXPECT_EQ(without.take_left_out(), "");
}

TEST(McpCatalog, SaysWhichServerIsTooSlow) {
    // This process runs but never answers, so the 10 ms below run out.
    const ServerConfig silent{.name = "x", .command = {"sleep", "600"}};
    Catalog catalog(Servers::start(resolve_servers({silent}, "/"), {}).value(), {});
    // Running out of time gives null, not an error; the reason comes from the next call, which can
    // blame "x" as the one server that fits.
    EXPECT_EQ(catalog.look_up("mcp_x_go", Deadline::in_ms(10), Cancel::never()).value(), nullptr);
    EXPECT_EQ(catalog.why_unavailable("mcp_x_go", false),
              "MCP server 'x' is unavailable: the server did not list its tools in time");
}

}  // namespace
}  // namespace zelk::extensions::mcp
