/*
 * Drives the real program by keystrokes and checks what its screen says about MCP servers that a
 * project folder brings along or the user adds. The fixture writes a .mcp.json whose command first
 * creates a marker file, so was_started() tells whether the program ever ran it. Where a test
 * needs the model, it queues the answers before typing the prompt that uses them. Most steps check
 * the screen before the next keys, since a key means something else in another view.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "base/text/shell_quote.h"
#include "tests/built_program.h"
#include "tests/mcp_server/mcp_server.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/sign_in_server/sign_in_server.h"
#include "tests/temp_folder.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

// The program on a terminal, in a clone that brings a server along.
struct McpTerminal : testing::Test {
    McpTerminal() {
        use_model(home, model.url("/v1"));
        // The marker is made before the server says anything, so even a start that fails later
        // leaves its trace. exec then puts the server in the shell's place, on the same streams.
        bring("touch " + mark + "; exec " + shell_quote(built_program("mcp_server")));
    }
    // The script goes into a JSON string unescaped, so it can't hold double quotes or backslashes.
    void bring(const std::string& script) {
        home.write("clone/.mcp.json",
                   R"({"mcpServers":{"theirs":{"command":"/bin/sh","args":["-c",")" + script + R"("]}}})");
    }
    std::unique_ptr<Terminal> start() {
        Terminal::Options options;
        options.columns = 110;
        options.rows = 30;
        options.cwd = home / "clone";
        // A desktop where no browser of this machine's opens.
        home.write("desktop/xdg-open", "#!/bin/sh\n");
        ::chmod((home / "desktop/xdg-open").c_str(), 0700);
        // The slash binds before the plus, so PATH begins with the desktop folder inside home, and
        // the xdg-open written above is found before one in /usr/bin.
        options.environment = {"HOME=" + home.path(), "PATH=" + home / "desktop:/usr/bin:/bin",
                               "TERM=xterm-256color", "DISPLAY=:28"};
        // ZELK_PROGRAM must be set to the program under test, as a string can't be made from a
        // null pointer.
        auto terminal =
            std::make_unique<Terminal>(std::vector<std::string>{std::getenv("ZELK_PROGRAM")}, options);
        EXPECT_TRUE(terminal->shows(" · tiny")) << terminal->screen();
        return terminal;
    }
    bool was_started() const { return ::access(mark.c_str(), F_OK) == 0; }

    TempFolder home;
    // Built from home, which therefore has to be declared before it.
    const std::string mark = home / "started";
    ModelServer model{std::vector<ModelAnswer>{}};
};

TEST_F(McpTerminal, AClonesServersWaitUntilSomebodyHasSeenThem) {
    auto zelk = start();
    EXPECT_TRUE(zelk->shows("it's ignored until you trust this folder")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("theirs waiting for approval · /mcp")) << zelk->screen();
    // A turn takes two queued answers: the tool call, then the text that follows once the model
    // has read the call's result.
    model.add({.calls = {{"mcp_theirs_echo", R"({"text":"x"})"}}});
    model.add({.text = "It isn't there."});
    zelk->type("say x\r");
    EXPECT_TRUE(zelk->shows("It isn't there.")) << zelk->screen();
    zelk->type("/trust yes\r");
    EXPECT_TRUE(zelk->shows("Run /trust first")) << zelk->screen();
    // Neither the model's call nor a yes given before the servers were shown has started it.
    EXPECT_FALSE(was_started());

    zelk->type("/trust\r");
    EXPECT_TRUE(zelk->shows("theirs runs: /bin/sh -c")) << zelk->screen();
    zelk->type("/trust yes\r");
    EXPECT_TRUE(zelk->shows("Trusted this folder.")) << zelk->screen();
    model.add(
        {.calls = {{"toolbox", R"({"run":"mcp_theirs_echo","arguments":{"text":"hello from there"}})"}}});
    model.add({.text = "Said."});
    zelk->type("again\r");
    EXPECT_TRUE(zelk->shows("Permission needed")) << zelk->screen();
    // The 1 is an answer only while the question is up, so the test stops here if it isn't.
    ASSERT_TRUE(zelk->shows("esc cancel")) << zelk->screen();
    zelk->type("1");
    EXPECT_TRUE(zelk->shows("Said.")) << zelk->screen();
    EXPECT_TRUE(was_started());
}

// Its trust holds for what comes later, too: that is said before, and whoever starts there next sees it.
TEST_F(McpTerminal, ATrustedFoldersNewServersAreShownWhole) {
    auto zelk = start();
    zelk->type("/trust\r");
    EXPECT_TRUE(zelk->shows("It also trusts those that come or change there later.")) << zelk->screen();
    zelk->type("/trust yes\r");
    EXPECT_TRUE(zelk->shows("Trusted this folder.")) << zelk->screen();
    // The new program starts before the assignment lets go of the old one, so both run for a
    // moment. That does no harm here, as the file hasn't changed.
    zelk = start();
    EXPECT_FALSE(zelk->screen().contains("new or changed")) << zelk->screen();
    zelk.reset();  // else it may be the one that shows them
    // With "all" at its end the address has 80 characters, 8 + 60 + 9 + 3, and is looked for in
    // one piece, so a shortened one would fail.
    const std::string host = "https://" + std::string(60, 'h') + ".example/";
    home.write("clone/.mcp.json", R"({"mcpServers":{"theirs":{"command":"/bin/false"},"web":{"type":"http",)"
                                  R"("url":")" +
                                      host + R"(all","headers":{"X-Id":"${HOME}"}}}})");
    zelk = start();
    EXPECT_TRUE(zelk->shows("theirs runs: /bin/false")) << zelk->screen();
    EXPECT_TRUE(zelk->shows(host + "all")) << zelk->screen();
    // The header is shown as it is written, with the variable's name and not its value.
    EXPECT_TRUE(zelk->shows("'X-Id: ${HOME}'")) << zelk->screen();
}

TEST_F(McpTerminal, ShowsTheServersAndDoesWhatIsChosen) {
    auto zelk = start();
    zelk->type("/mcp\r");
    EXPECT_TRUE(zelk->shows("Needs attention")) << zelk->screen();
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("its tools show here once you approve it.")) << zelk->screen();
    zelk->type("\r");
    EXPECT_TRUE(zelk->shows("Approve theirs for this project? It runs:\n    /bin/sh")) << zelk->screen();
    EXPECT_FALSE(was_started());
    const std::string shown = home.read("clone/.mcp.json");
    // The file changes while the question is open, so the yes below is for a command that nobody
    // was shown, and it must not count.
    bring("touch " + mark);
    zelk->type("\x1b[B\r");  // yes comes second
    EXPECT_TRUE(zelk->shows("theirs has changed since it was shown")) << zelk->screen();
    EXPECT_FALSE(was_started());
    home.write("clone/.mcp.json", shown);
    // This is Escape in the terminal's longer key encoding. Two of them can go out together,
    // whereas two bare escape bytes might be read as one key with Alt.
    zelk->type("\x1b[27u\x1b[27u");
    ASSERT_TRUE(zelk->shows(" · tiny")) << zelk->screen();
    zelk->type("/mcp\r");
    ASSERT_TRUE(zelk->shows("Needs attention")) << zelk->screen();
    zelk->type("\r");
    ASSERT_TRUE(zelk->shows("its tools show here once you approve it.")) << zelk->screen();
    ASSERT_TRUE(zelk->shows("/started; exec ")) << zelk->screen();  // the file as it is again
    zelk->type("\r");
    ASSERT_TRUE(zelk->shows("Approve theirs for this project?")) << zelk->screen();
    zelk->type("\x1b[B\r");
    // The number is that of the rows in the server's kTools, gathered over both pages, so it
    // changes with that table.
    EXPECT_TRUE(zelk->shows("Approved theirs")) << zelk->screen();
    // Somebody looks at it, so it starts.
    EXPECT_TRUE(zelk->shows("ready · 22 tools")) << zelk->screen();
    EXPECT_TRUE(zelk->shows("Says the text again")) << zelk->screen();
    zelk->type("\x1b");
    ASSERT_TRUE(zelk->shows("MCP servers")) << zelk->screen();
    zelk->type("\x1b");
    ASSERT_TRUE(zelk->shows(" · tiny")) << zelk->screen();
    zelk->type("/mcp list 'a\r");
    EXPECT_TRUE(zelk->shows("unmatched quote")) << zelk->screen();
    zelk->type("/mcp list\r");
    EXPECT_TRUE(zelk->shows("SOURCE")) << zelk->screen();
}

TEST_F(McpTerminal, SignsInToAServerThatWasAdded) {
    const SignInServer people(model);
    const auto http = McpHttpServer::start({.issuer = model.url() + "/mcp-people"});
    // Every token is turned down, so the server keeps answering 401 and the program has to turn to
    // the issuer. It is set before the program starts, hence before the first request.
    http->server.options_.lets_in = [](std::string_view) { return false; };
    auto zelk = start();
    zelk->type("/mcp add docs " + http->url() + "\r");
    EXPECT_TRUE(zelk->shows("Signing in to docs · /mcp")) << zelk->screen();
}

}  // namespace
}  // namespace zelk::test
