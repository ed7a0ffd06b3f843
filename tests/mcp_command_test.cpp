/*
 * Runs `zelk mcp` as a user would, in a home of its own, and checks its output, exit codes and the
 * files it leaves. The fixture's run() returns standard output and keeps the exit code and
 * standard error of the latest run, so a check of those belongs right after its command. The tests
 * build on state: servers added, approved or signed in to by one command are what the next one
 * finds.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "base/json/json.h"
#include "tests/built_program.h"
#include "tests/mcp_server/mcp_server.h"
#include "tests/program.h"
#include "tests/sign_in_server/sign_in_server.h"

namespace zelk::test {
namespace {

class McpCommand : public ::testing::Test {
protected:
    // Each call overwrites status_ and error_, so read them before the next one.
    std::string run(std::vector<std::string> words, std::vector<std::string> environment = {}) {
        words.insert(words.begin(), "mcp");
        RunResult result = program_.run(std::move(words), std::move(environment));
        status_ = result.end.value;
        error_ = result.err;
        return result.out;
    }
    static std::string server() { return built_program("mcp_server"); }
    Program program_;
    int status_ = 0;
    std::string error_;
};

TEST_F(McpCommand, AddsShowsAndRemovesServers) {
    EXPECT_EQ(run({"list"}), "No MCP servers configured. Add one with: zelk mcp add NAME URL\n");
    // What follows -- is the server's command line, so --newer goes to the server and not to zelk.
    EXPECT_EQ(run({"add", "--env", "A=1", "test", "--", server(), "--newer"}),
              "Added test to ~/.zelk/mcp.json.\n");
    EXPECT_EQ(run({"list"}),
              "NAME  SOURCE            TRANSPORT  STATUS\n"
              "test  ~/.zelk/mcp.json  stdio      idle · starts on demand\n");
    // Unlike list, which leaves the server idle, show starts it to learn its version and tools.
    const std::string shown = run({"show", "test"});
    EXPECT_EQ(status_, 0) << error_;
    EXPECT_TRUE(shown.starts_with("test\n  status     ready · 22 tools\n  version    2026-07-28\n")) << shown;
    EXPECT_NE(shown.find("    echo      Says the text again\n"), std::string::npos) << shown;
    auto json = json::Document::parse(run({"show", "test", "--json"}));
    ASSERT_TRUE(json);
    EXPECT_EQ((*json)["status"].text(), "ready");
    EXPECT_EQ((*json)["tools"].size(), 22u);

    // A taken name is refused, not replaced. That is exit code 1; wrong usage, tested further
    // down, is 2.
    run({"add", "test", "https://example.com"});
    EXPECT_EQ(error_,
              "Couldn't add test to ~/.zelk/mcp.json: that name is already in the file; remove it first.\n");
    EXPECT_EQ(status_, 1);
    EXPECT_EQ(run({"remove", "test"}), "Removed test from ~/.zelk/mcp.json.\n");
    run({"remove", "test"});
    EXPECT_EQ(error_, "No MCP server named test in ~/.zelk/mcp.json or .mcp.json.\n");

    // A file that can't be parsed is left for the user to mend, since writing a new one would drop
    // what is in it. The project's own file is a different one, so --project still works.
    program_.home.write(".zelk/mcp.json", "{");
    run({"add", "test", "https://example.com"});
    EXPECT_EQ(
        error_,
        "Couldn't add test to ~/.zelk/mcp.json: the file isn't valid JSON, or repeats a key; fix it by hand "
        "first.\n");
    EXPECT_EQ(run({"add", "--project", "test", "--", "x"}), "Added test to .mcp.json.\n");
}

TEST_F(McpCommand, AProjectsServerStartsOnlyAfterAYes) {
    // The server's command does nothing but create this file, so whether it exists tells whether
    // the command ever ran.
    const std::string mark = program_.home / "started";
    program_.home.write(".mcp.json", R"({"mcpServers":{"theirs":{"command":"/bin/sh","args":["-c","touch )" +
                                         mark + "\"]}}}");
    EXPECT_NE(run({"list"}).find("waiting for approval"), std::string::npos);
    // Neither list nor show may run a command that came with the project before somebody has
    // agreed to it.
    run({"show", "theirs"});
    struct stat status;
    EXPECT_NE(::stat(mark.c_str(), &status), 0);
    // With this variable the command takes itself to be run by the agent, which must not approve
    // servers on its own.
    run({"approve", "theirs"}, {"AI_AGENT=zelk"});
    EXPECT_EQ(error_, "zelk mcp approve needs a person, so it does not run inside zelk's own agent.\n");
    EXPECT_EQ(run({"approve", "--all"}), "Approved theirs, which runs: /bin/sh -c 'touch " + mark + "'\n");
    run({"show", "theirs"});
    EXPECT_EQ(::stat(mark.c_str(), &status), 0);
    EXPECT_EQ(run({"reject", "theirs"}), "Rejected theirs. zelk won't start it in this project.\n");

    // The yes was for what it ran then.
    run({"approve", "theirs"});
    // Same name, different command: the earlier approval doesn't cover it, and it has to be given
    // again.
    program_.home.write(".mcp.json", R"({"mcpServers":{"theirs":{"command":"/bin/false"}}})");
    EXPECT_NE(run({"list"}).find("waiting for approval"), std::string::npos);
    run({"approve", "theirs"});
    EXPECT_EQ(run({"list"}).find("waiting for approval"), std::string::npos);

    // The user's own server of the same name takes the place of the project's, and needs no
    // approval. It is removed afterwards, so that the checks below meet the project's server
    // again.
    run({"add", "theirs", "--", "mine"});
    run({"approve", "theirs"});
    EXPECT_EQ(error_, "theirs is the server in ~/.zelk/mcp.json, which needs no approval.\n");
    run({"remove", "--global", "theirs"});

    // With unreadable approvals a server counts as not approved, and approve refuses to write,
    // because a fresh file would lose the approvals of other projects.
    program_.home.write(".zelk/mcp-approved.json", "{");
    EXPECT_NE(run({"list"}).find("waiting for approval"), std::string::npos) << "nobody knows what was seen";
    run({"approve", "theirs"});
    EXPECT_NE(error_.find("mcp-approved.json, beside your settings, can't be read"), std::string::npos);
    EXPECT_EQ(program_.home.read(".zelk/mcp-approved.json"), "{") << "other projects' are in it";
}

TEST_F(McpCommand, MistakesAreAnsweredWithWhatWasMeant) {
    struct Case {
        std::vector<std::string> words;
        std::string_view says;
    };
    // Only the beginning is compared, as the usage text may follow. No case gets as far as
    // changing a file, so they share one home.
    for (const Case& c : {
             Case{{"lst"}, "'lst' isn't a zelk mcp command; did you mean list?\nusage: zelk mcp COMMAND"},
             Case{{"reload"}, "zelk mcp reload is gone: zelk loads MCP config changes at your next prompt"},
             Case{{"add", "a b", "https://x"}, "'a b' can't be a server name"},
             Case{{"add", "a", "x"}, "'x' isn't a URL. A stdio server's command goes after --."},
             Case{{"add", "a", "--header", "A=1", "--", "x"},
                  "--header is for HTTP servers; use --env for a command."},
             Case{{"remove", "--profile", "a"}, "zelk mcp remove: --profile was removed; use --global"},
             Case{{"list", "--", "a"}, "zelk mcp list takes no command after --."},
             Case{{"show"}, "zelk mcp show needs one server NAME.\nusage: zelk mcp show NAME [--json]"},
         }) {
        run(c.words);
        EXPECT_EQ(status_, 2);
        EXPECT_TRUE(error_.starts_with(c.says)) << error_;
    }
    // With --json the mistake is reported as an object on standard output, which is what run()
    // returns.
    EXPECT_EQ(run({"list", "x", "--json"}),
              "{\"kind\":\"mcp_list\",\"error\":\"zelk mcp list takes no server "
              "name.\",\"code\":\"InvalidLocalSurfaceArgs\"}\n");
}

// Adding a server that wants a login leads straight into the sign-in. A script named xdg-open
// takes the browser's place and writes down the address it is given; the thread `person` waits for
// that file and visits the address. The server then lets in the tokens that the sign-in server
// accepts.
TEST_F(McpCommand, ALoginGoesWithItsServer) {
    ModelServer model([](const ModelRequest&) { return ModelAnswer{}; });
    SignInServer people(model);
    auto http = McpHttpServer::start({.issuer = model.url() + "/mcp-people"});
    http->server.options_.lets_in = [&](std::string_view token) { return people.accepts(token); };
    const std::string desktop = program_.home / "desktop", address = program_.home / "address";
    ::mkdir(desktop.c_str(), 0700);
    // The script writes to another name and then renames, so the thread can't read an address that
    // is only half there.
    program_.home.write("desktop/xdg-open", "#!/bin/sh\nprintf %s \"$1\" > " + address + ".new\nmv " +
                                                address + ".new " + address + "\n");
    ::chmod((desktop + "/xdg-open").c_str(), 0700);
    // If no browser is ever opened, the end of the test stops the thread; the file can't be read
    // then, and nothing is browsed.
    std::jthread person([&](const std::stop_token& gone) {
        while (!gone.stop_requested() && !std::filesystem::exists(address))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        std::ifstream file(address);
        std::string text;
        std::getline(file, text);
        if (!text.empty()) browse(text);
    });
    // The test's folder comes first, so its xdg-open is found before an installed one.
    const std::string path = "PATH=" + desktop + ":/usr/bin:/bin";
    const std::string out = run({"add", "docs", http->url()}, {"DISPLAY=:28", path});
    EXPECT_TRUE(
        out.starts_with("Added docs to ~/.zelk/mcp.json.\ndocs needs a login.\nApprove in your browser."))
        << out;
    EXPECT_TRUE(out.ends_with("Signed in to docs.\n")) << out << error_;
    EXPECT_NE(run({"show", "docs"}).find("ready"), std::string::npos);
    EXPECT_EQ(run({"logout", "docs"}), "Signed out of docs.\n");
    // The second logout shows that the first removed the login, and show names the command that
    // gets it back.
    EXPECT_EQ(run({"logout", "docs"}), "docs wasn't signed in.\n");
    EXPECT_NE(run({"show", "docs"}).find("next       zelk mcp login docs"), std::string::npos);
}

}  // namespace
}  // namespace zelk::test
