/*
 * Runs the program's ask command against a scripted model and checks what the model gets to read
 * when it uses MCP tools, through the toolbox, directly or by shell commands. configure() writes
 * the user's server list, and the fixture's ask() queues one model answer per call, runs the
 * program once and picks each call's result out of the requests that the model received. The
 * program's home stays the same within a test, so settings and conversations carry over from one
 * run to the next.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "tests/built_program.h"
#include "tests/mcp_server/mcp_server.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk::test {
namespace {

// A model that uses the tools of the MCP servers that its user has.
struct McpTools : ::testing::Test {
    McpTools() { use_model(program.home, model.url("/v1")); }

    // Takes the members of the JSON object without its braces; an empty string leaves no servers.
    void configure(const std::string& servers) {
        program.home.write(".zelk/mcp.json", "{\"mcpServers\":{" + servers + "}}");
    }
    static std::string stand_in(std::string_view more = "") {
        return "{\"command\":\"" + built_program("mcp_server") + "\"" + std::string(more) + "}";
    }
    // What the model read after each of its answers.
    std::vector<std::string> ask(std::vector<ModelCall> calls, std::vector<std::string> words = {}) {
        const size_t before = model.requests().size();
        // Each call is an answer of its own, so the program has to come back with a result before
        // it gets the next one. Five calls and the closing text make six requests.
        for (ModelCall& call : calls) model.add({.calls = {std::move(call)}});
        model.add({.text = "Done."});
        words.insert(words.begin(), "ask");
        words.push_back("do it");
        last = program.run(std::move(words));
        EXPECT_EQ(last.out, "Done.") << last.err;
        std::vector<std::string> results;
        const auto requests = model.requests();
        // The first request of this run comes before any call and is skipped, as are those of
        // earlier runs. A later request may repeat older results, so the newest is the last: six
        // requests give five results.
        for (size_t i = before + 1; i < requests.size(); ++i)
            results.push_back(requests[i].results.empty() ? "" : requests[i].results.back());
        return results;
    }

    Program program;
    ModelServer model{std::vector<ModelAnswer>{}};
    RunResult last;
};

TEST_F(McpTools, AreFoundReadAndCalled) {
    configure("\"test\":" + stand_in());
    const auto read = ask({{"toolbox", R"({"search":"say a text again"})"},
                           {"toolbox", R"({"open":"mcp_test_echo"})"},
                           {"toolbox", R"({"run":"mcp_test_echo","arguments":{"text":"one"}})"},
                           {"mcp_test_echo", R"({"text":"two"})"},
                           {"mcp_test_nothing", "{}"}},
                          {"--permission-mode", "full-access"});
    ASSERT_EQ(read.size(), 5u);
    EXPECT_TRUE(read[0].contains("mcp_test_echo")) << read[0];
    EXPECT_TRUE(read[0].contains("\"arguments\":{")) << read[0];
    EXPECT_TRUE(read[1].contains("Server instructions: Be kind.")) << read[1];
    EXPECT_TRUE(read[2].contains("one")) << read[2];
    // The tool was opened and run through the toolbox just before, yet a direct call is still
    // refused, because the request's own list of tools stays as it was. The last check compares
    // that list at both ends of the run.
    EXPECT_TRUE(read[3].contains("mcp_test_echo is not one of the tools in this request. Open it"))
        << read[3];
    EXPECT_TRUE(read[4].contains("Unsupported tool: mcp_test_nothing")) << read[4];
    const auto requests = model.requests();
    EXPECT_TRUE(std::ranges::count(requests.front().tools, "toolbox"));
    EXPECT_EQ(requests.front().tools, requests.back().tools) << "the cached start of the request holds";
}

TEST_F(McpTools, AreCalledByCommands) {
    configure("\"test\":" + stand_in());
    auto command = [](std::string_view text) {
        std::string arguments;
        // The writer does the escaping, as the commands are full of quotes.
        json::Writer(arguments).begin_object().member("action", "run").member("command", text).end_object();
        return ModelCall{"shell", arguments};
    };
    const auto read = ask(
        {command("zelk mcp call mcp_test_echo '{\"text\":\"six\"}' | tr s S"),
         command("\"$ZELK_BIN\" mcp call list test | head -3; \"$ZELK_BIN\" mcp call help mcp_test_echo"),
         command("ZELK_MCP_CALL_TOKEN=$(printf %064d 0) \"$ZELK_BIN\" mcp call mcp_test_echo; echo $?"),
         command("\"$ZELK_BIN\" mcp call read_file '{\"path\":\"/etc/passwd\"}'"),
         // More than a server takes at once: they wait for each other.
         command("for i in $(seq 40); do \"$ZELK_BIN\" mcp call mcp_test_echo '{\"text\":\"six\"}' & done "
                 "2>&1 | grep -c six")},
        {"--permission-mode", "full-access"});
    ASSERT_EQ(read.size(), 5u);
    EXPECT_TRUE(read[0].contains("Six")) << read[0];
    EXPECT_TRUE(last.err.contains("Using Test to echo")) << last.err;
    EXPECT_TRUE(read[1].contains("Arguments, as one JSON object:")) << read[1];
    EXPECT_TRUE(read[2].contains("was not started by zelk's shell tool")) << read[2];
    EXPECT_TRUE(read[3].contains("read_file is a built-in tool; zelk mcp call runs MCP tools only"))
        << read[3];
    // The result holds the command's output with its line break escaped, hence the backslash. grep
    // reads until the last background call has closed the pipe, so the count of 40 covers them all
    // without a wait.
    EXPECT_TRUE(read[4].contains("40\\n")) << read[4];

    // A guard holds such a call back as it does the agent's own.
    program.home.write(".zelk/hooks.json", R"({"hooks":{"PreToolUse":[{"matcher":"mcp__test__echo","hooks":[
        {"type":"command","command":"echo not now >&2; exit 2"}]}]}})");
    // The hook is trusted before the run that should meet it. It prints its reason to stderr and
    // exits with 2, and that reason is what the model reads in place of the echo.
    EXPECT_TRUE(program.run({"hook", "trust"}).end.ok());
    const auto held = ask({command("\"$ZELK_BIN\" mcp call mcp_test_echo '{\"text\":\"six\"}'")},
                          {"--permission-mode", "full-access", "--config", "experimental.hooks=on"});
    EXPECT_TRUE(held.at(0).contains("A hook blocked this call: not now")) << held.at(0);
}

TEST_F(McpTools, WaitForAYesAsAllThatChangesThings) {
    configure("\"test\":" + stand_in());
    // This doesn't go through ask(), which would queue a closing text and expect "Done." as the
    // output. Here the call is the one answer queued, and the run's error output is what counts.
    model.add({.calls = {{"toolbox", R"({"run":"mcp_test_echo","arguments":{"text":"one"}})"}}});
    const RunResult run = program.run({"ask", "--permission-mode", "ask", "do it"});
    EXPECT_TRUE(run.err.contains("blocked action: Using ")) << run.err;
    EXPECT_TRUE(run.err.contains("echo")) << run.err;
}

TEST_F(McpTools, AreSaidToBeGoneWhenTheirServerIs) {
    configure("\"test\":" + stand_in());
    const ModelCall call{"toolbox", R"({"run":"mcp_test_echo","arguments":{"text":"one"}})"};
    EXPECT_TRUE(ask({call}, {"--permission-mode", "full-access"}).at(0).contains("one"));
    configure("");
    // The resumed conversation already knows the tool, so the model is told that it is gone, not
    // that it is unsupported like a name that never existed.
    const std::string said =
        ask({{"mcp_test_echo", "{}"}}, {"--permission-mode", "full-access", "--resume", "last"}).at(0);
    EXPECT_TRUE(said.contains("is no longer available. Use toolbox search to find current tools.")) << said;
}

TEST_F(McpTools, AreNamedOnlyWhereThereAreServers) {
    // The round without servers has to come first, since the configuration stays in the home once
    // it is written. The toolbox is offered exactly once in both.
    for (const bool there : {false, true}) {
        if (there) configure("\"test\":" + stand_in());
        model.add({.text = "Done."});
        program.run({"ask", "do it"});
        const ModelRequest request = model.requests().back();
        EXPECT_EQ(request.system.contains("MCP servers\n- test\n"), there) << request.system;
        EXPECT_EQ(std::ranges::count(request.tools, "toolbox"), 1);
    }
}

}  // namespace
}  // namespace zelk::test
