/*
 * Runs zelk's MCP client against servers from npm, over standard streams and over HTTP. start()
 * connects to one server under the name "real" and keeps its list of tools; call() then goes by
 * that name and returns the rendered text. try_everything() calls each listed tool once, answering
 * the server's questions through fill_in(), and is shared by both transports, so they are held to
 * the same results.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/text/ascii.h"
#include "engine/extensions/mcp/calls/call_result.h"
#include "engine/extensions/mcp/runtime/servers.h"
#include "engine/tools/mcp/interview.h"
#include "tests/free_port.h"
#include "tests/temp_folder.h"

namespace zelk::test {
namespace {

using namespace extensions::mcp;

// Servers that others have written, as people install them.
struct RealMcpServers : ::testing::Test {
    static std::string program(const std::string& name) {
        const std::string& own = own_program();
        // Cuts off the last two parts of the path: /w/build/tests/run becomes /w/build, where the
        // npm folder is expected.
        const std::string build = own.substr(0, own.rfind('/', own.rfind('/') - 1));
        return build + "/npm/node_modules/.bin/mcp-server-" + name;
    }
    void SetUp() override {
        struct stat status;
        // Only this one server is looked for; where it is missing, all tests of the fixture are
        // skipped.
        if (::stat(program("everything").c_str(), &status) != 0) GTEST_SKIP() << "./dev test installs them";
    }

    // The server's name must be "real", since the tools are asked for under it. A failed ASSERT
    // leaves only this function, so a caller that goes on to use `list` has to check
    // HasFatalFailure first.
    void start(const ServerConfig& server) {
        servers = Servers::start(resolve_servers({server}, "/tmp"), {}).value();
        auto tools = servers->tools("real", Deadline::in_ms(60'000), Cancel::never());
        ASSERT_TRUE(tools && tools->list) << (tools ? tools->why : std::string(tools.error().name));
        list = tools->list;
    }
    CallText call(const std::string& tool, const std::string& arguments = "{}", const CallHost& host = {}) {
        const CallOutcome outcome = servers->call("real", tool, arguments, host, Cancel::never());
        return render_call(outcome, {.server = "real", .tool = tool, .as_record = false}).value();
    }

    // Answers each question as it is meant, the first option where there are some.
    static Result<extensions::ServerAnswer> fill_in(const extensions::ServerQuestion& question) {
        // The first match wins, so the closing question that starts with "Review" is submitted
        // whatever else it mentions. A question without options that matches nothing gets "Ann".
        auto answer = [](const tools::UserQuestion& one) -> std::string {
            if (one.question.starts_with("Review")) return "Submit";
            if (one.question.contains("email")) return "ann@example.com";
            if (one.question.contains("uri")) return "https://example.com/";
            if (one.question.contains("date")) return "2001-02-03";
            return one.options.empty() ? "Ann" : one.options.front().label;
        };
        return tools::interview(question, {.ask =
                                               [&](const std::vector<tools::UserQuestion>& questions) {
                                                   Texts said;
                                                   // One answer for each question, in the same order.
                                                   for (const auto& one : questions)
                                                       said.push_back(answer(one));
                                                   return Result<Texts>(said);
                                               },
                                           .open = [](const std::string&) { return true; }});
    }

    void try_everything() {
        // Tools that can't do with an empty object; the others are called with {}.
        const std::map<std::string, std::string> arguments{
            {"echo", R"({"message":"hällo"})"},
            {"get-sum", R"({"a":2,"b":3})"},
            {"get-structured-content", R"({"location":"Chicago"})"},
            {"get-annotated-message", R"({"messageType":"success","includeImage":true})"},
            {"trigger-url-elicitation", R"({"url":"https://example.com/"})"},
            {"trigger-long-running-operation", R"({"duration":0.2,"steps":2})"},
            {"gzip-file-as-resource", R"({"name":"a.gz","data":"data:text/plain,hello"})"}};
        // Counts the progress reports of all calls together. The long-running operation has two
        // steps, hence at least 2 at the end.
        int steps = 0;
        CallHost host{.ask = [](const extensions::ServerQuestion& question,
                                const Cancel&) { return fill_in(question); },
                      .progress = [&](const CallProgress&) { ++steps; }};
        std::map<std::string, CallText> said;
        for (const ListedTool& tool : list->tools) {
            const auto given = arguments.find(tool.name);
            // Kept by name, so that single results can be looked at after the loop.
            said[tool.name] = call(tool.name, given == arguments.end() ? "{}" : given->second, host);
            // One wants to be run as a task, which nobody offers.
            if (tool.name == "simulate-research-query") continue;
            EXPECT_EQ(said[tool.name].kind, CallText::Kind::ok) << tool.name << ": " << said[tool.name].text;
        }
        EXPECT_TRUE(said["echo"].text.contains("hällo"));
        EXPECT_TRUE(said["get-sum"].text.contains("5"));
        EXPECT_TRUE(said["get-structured-content"].text.contains("temperature"));
        EXPECT_GE(steps, 2);
        // The address was given by fill_in(), so finding it here shows that the answer went to the
        // server and came back in the tool's result.
        EXPECT_TRUE(said["trigger-elicitation-request"].text.contains("ann@example.com"))
            << said["trigger-elicitation-request"].text;
        // The link must be opened before the call can be made.
        EXPECT_EQ(
            call("trigger-url-elicitation", R"({"url":"https://example.com/","errorPath":true})", host).kind,
            CallText::Kind::ok);
        const CallOutcome picture = servers->call("real", "get-tiny-image", "{}", {}, Cancel::never());
        // The picture comes out beside the text, so the rendered call is looked at directly here.
        EXPECT_EQ(render_call(picture, {.server = "real", .tool = "get-tiny-image"})->images.size(), 1u);
    }

    std::shared_ptr<Servers> servers;
    std::shared_ptr<const ToolList> list;
};

TEST_F(RealMcpServers, DoEverythingOverStandardStreams) {
    start({.name = "real", .command = {program("everything"), "stdio"}});
    // Without a list, try_everything() would follow a null pointer.
    if (!HasFatalFailure()) try_everything();
}

TEST_F(RealMcpServers, DoEverythingOverHttp) {
    const uint16_t port = free_port();
    // Debian 12's node has what the server needs only when it is told to.
    auto server = Child::start(
        {.argv = {"/usr/bin/env", "PORT=" + std::to_string(port),
                  "NODE_OPTIONS=--experimental-global-webcrypto", program("everything"), "streamableHttp"},
         .environment = {},
         .out = Command::Stream::null,
         .extra_fds = {}});
    ASSERT_TRUE(server);
    // Waits until the server says on its standard error that it listens, as connecting earlier
    // could be refused. The output is gathered, because the word may be split between two reads. A
    // closed pipe or a failed read ends the loop too, and max keeps -1 from becoming a huge
    // length.
    std::string said;
    char some[256];
    for (ssize_t got = 1; got > 0 && !said.contains("listening");
         said.append(some, std::max<ssize_t>(got, 0)))
        got = ::read(server->err().get(), some, sizeof some);
    start({.name = "real",
           .transport = Transport::http,
           .url = "http://127.0.0.1:" + std::to_string(port) + "/mcp"});
    if (!HasFatalFailure()) try_everything();
    // The client goes first, while its server can still answer; then the server gets a second to
    // end.
    servers.reset();
    server->stop(std::chrono::milliseconds(1000));
}

TEST_F(RealMcpServers, ReadAndWriteFiles) {
    const TempFolder folder;
    folder.write("a.txt", "one");
    // The folder on the command line is the one the server may touch, which is why /etc/passwd
    // ends in a tool error below.
    start({.name = "real", .command = {program("filesystem"), folder.path()}});
    EXPECT_TRUE(call("read_text_file", R"({"path":")" + folder / "a.txt" + "\"}").text.contains("one"));
    EXPECT_EQ(call("write_file", R"({"path":")" + folder / "b.txt" + R"(","content":"two"})").kind,
              CallText::Kind::ok);
    // Read from the disk and not through the server, so a mere claim of success isn't enough.
    EXPECT_EQ(folder.read("b.txt"), "two");
    EXPECT_EQ(call("read_text_file", R"({"path":"/etc/passwd"})").kind, CallText::Kind::tool_error);
}

}  // namespace
}  // namespace zelk::test
