/*
 * Compares whole titles with the expected text, for calls as a model would write them. Each case
 * is looked up in the built-in tools and titled in both tenses; names that the set lacks go in
 * with a null tool. After the table come a past status call, whose names are found in its result,
 * and the placing of "on isolated".
 */
#include "engine/tools/wording/titles.h"

#include <gtest/gtest.h>

#include "engine/tools/workshop.h"

namespace zelk::tools {
namespace {

TEST(Titles, SayInOneLineWhatACallDoes) {
    // A workshop without settings is enough, as titles need the tools' words and not what the
    // tools work with. make_workshop leaves monitors unset, so the monitor cases get their words
    // from the call's name and arguments, with no tool.
    auto tools = built_in_tools(make_workshop({}));
    struct Case {
        std::string name, arguments, now, done;
    };
    // Several arguments are odd on purpose. A path of 7 is not text, so the noun is used, while
    // [1,2] is no object and counts as unreadable. Spaces and the last slash around a skill's path
    // go before its SKILL.md does. Four allowed domains appear as three and "+1", and a blocked
    // list without text as "?".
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
             Case{"shell", R"({"action":"run","command":"make\ttest"})", "Running make test",
                  "Ran make test"},
             Case{"shell", R"({"action":"interact","session_id":"1","chars":""})",
                  "Waiting for shell execution", "Observed shell execution"},
             Case{"shell", R"({"action":"interact","session_id":"1","chars":"y"})",
                  "Sending input to shell execution", "Sent input to shell execution"},
             Case{"subagent", R"({"action":"message","agent":"ants","message":"go"})", "Messaging ants",
                  "Messaged ants"},
             Case{"subagent", R"({"action":"close","agents":["ants","bees"]})", "Closing ants, bees",
                  "Closed ants, bees"},
             Case{"monitor", R"({"action":"start","every":"1h","prompt":"Look up"})",
                  "Starting monitor Look up", "Started monitor Look up"},
             Case{"monitor", R"({"action":"stop","id":"mon-1"})", "Stopping monitor mon-1",
                  "Stopped monitor mon-1"},
             Case{"toolbox", R"({"open":"review","resource":"a.md"})", "Reading skill resource a.md",
                  "Read skill resource a.md"},
             Case{"toolbox", R"({"search":"","server":"docs"})", "Listing docs's tools",
                  "Listed docs's tools"},
             Case{"toolbox", R"({"search":"x"})", "Searching skills and tools for x",
                  "Searched skills and tools for x"},
             Case{
                 "web_search",
                 R"({"query":"parsers","allowed_domains":["a.org","b.org","c.org",4],"blocked_domains":[1]})",
                 "Searching parsers | allowed: a.org, b.org, c.org +1 | blocked: ?",
                 "Searched parsers | allowed: a.org, b.org, c.org +1 | blocked: ?"},
             Case{"web_fetch", R"({"url":"https://me:pw@h/a?token=x"})",
                  "Fetching https://[redacted]@h/a?token=[redacted]",
                  "Fetched https://[redacted]@h/a?token=[redacted]"},
             Case{"vision", R"({"paths":["a.png","~/b.png"],"focus":"x"})", "Inspecting a.png, ~/b.png",
                  "Inspected a.png, ~/b.png"},
             Case{"perplexity_search", "{}", "Searching web", "Searched web"},
             Case{"run_command", R"({"command":"ls"})", "Running ls", "Ran ls"},  // of older conversations
             Case{"mcp_test_getHTMLPage", "{}", "Using Test to get html page", "Used Test to get html page"},
             Case{"mcp_my_test_echo", "{}", "Using an MCP tool", "Used an MCP tool"},
             Case{"fly\x1b", "{}", "Trying a tool zelk doesn't have: fly\\x1b", "Used fly\\x1b"},
         }) {
        // Stays null for run_command, the mcp_ names and the made-up one, which takes call_title
        // through its branches without a tool.
        const Tool* tool = nullptr;
        for (const Tool& each : *tools)
            if (each.definition.name == c.name) tool = &each;
        ToolCall call{.name = c.name, .arguments_json = c.arguments};
        // The root is what turns /project/src/a.c into src/a.c.
        EXPECT_EQ(call_title(tool, call, "/project"), c.now);
        EXPECT_EQ(call_title(tool, call, "/project", When::done), c.done);
    }
    // Not marked as failed, so past_title uses the done form.
    const ToolResult status{.output = R"({"ok":true,"result":"","subagents":["ants","bees"]})"};
    // Names no subagent, so "ants, bees" can come from the result alone.
    const ToolCall asked{.name = "subagent", .arguments_json = R"({"action":"status"})"};
    EXPECT_EQ(past_title(tools.get(), asked, "/project", &status), "Checked ants, bees");
}

TEST(Titles, SayWhereACommandRuns) {
    using Placement = policy::CommandAction::Placement;
    // A local command keeps its title unchanged; for another place the words go in after the first
    // word.
    EXPECT_EQ(placed_title("Running make", Placement::local), "Running make");
    EXPECT_EQ(placed_title("Running make", Placement::isolated), "Running on isolated make");
}

}  // namespace
}  // namespace zelk::tools
