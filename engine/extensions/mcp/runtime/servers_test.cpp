/*
 * Runs Servers against real test servers: the built program mcp_server as a child process, and
 * McpHttpServer over HTTP inside the test. child and remote make configurations, start resolves
 * them and opens a Servers with default options, and call makes one tool call and returns the text
 * rendered for it. Many expectations are therefore exact texts, and a changed wording of a failure
 * shows up here. A server comes up when a test first asks for its tools or calls it, so the order
 * of calls within a test often matters.
 */
#include "engine/extensions/mcp/runtime/servers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "engine/extensions/mcp/calls/call_result.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "tests/built_program.h"
#include "tests/mcp_server/mcp_server.h"

namespace zelk::extensions::mcp {
namespace {

// The extra words go after the program's path as its arguments. The timeout of a minute keeps a
// slow machine from failing a test; a test about timeouts lowers it in its own copy.
ServerConfig child(const std::string& name, std::vector<std::string> words = {}) {
    ServerConfig server{.name = name, .command = {test::built_program("mcp_server")}};
    server.command.insert(server.command.end(), words.begin(), words.end());
    server.operation_timeout_ms = 60'000;
    return server;
}
ServerConfig remote(const std::string& name, const std::string& url) {
    return {.name = name, .transport = Transport::http, .url = url, .operation_timeout_ms = 60'000};
}

// Default options leave the state folder empty, so the servers run in this process and aren't
// shared with others. value() takes it for granted that the start succeeds; a server that can't be
// launched shows up later, in tools or call.
std::shared_ptr<Servers> start(const std::vector<ServerConfig>& servers) {
    return Servers::start(resolve_servers(servers, "/"), {}).value();
}

// Blocks until the call has ended and can't be cancelled. Failures come back as text too, so a
// test compares good and bad outcomes in the same way; if rendering itself fails, the error's name
// is returned.
std::string call(Servers& servers, const std::string& server, const std::string& tool,
                 const std::string& arguments = "{}", CallHost host = {}) {
    const CallOutcome outcome = servers.call(server, tool, arguments, host, Cancel::never());
    auto text = render_call(outcome, {.server = server, .tool = tool, .as_record = false});
    return text ? text->text : std::string(text.error().name);
}

// All that servers do, well and badly, over both transports and in both generations.
TEST(McpServers, GiveTheSameHoweverTheyAreReached) {
    // Each round has its own HTTP server and its own Servers, so nothing carries over from the
    // older generation to the newer one.
    for (bool newer : {false, true}) {
        auto http = test::McpHttpServer::start({.newer = newer});
        auto servers =
            start({child("child", newer ? std::vector<std::string>{"--newer"} : std::vector<std::string>{}),
                   remote("web", http->url())});
        // Both transports must pass the same expectations. A difference that is meant to exist
        // between them can't be tested in this loop.
        for (const std::string& name : {std::string("child"), std::string("web")}) {
            SCOPED_TRACE(name + (newer ? ", newer" : ", older"));
            auto tools = servers->tools(name, Deadline::in_ms(60'000), Cancel::never());
            // ASSERT rather than EXPECT, because the lines below go through the list and would
            // follow a null pointer.
            ASSERT_TRUE(tools && tools->list) << (tools ? tools->why : std::string(tools.error().name));
            // The exact number of tools that the test server offers over either transport; adding
            // a tool there means changing it here.
            EXPECT_EQ(tools->list->tools.size(), 22u);
            EXPECT_EQ(tools->list->instructions, "Be kind.");
            // In the raw string \n is JSON's escape, while the expected text holds a real newline.
            // So the escape is decoded on the way, and the letter outside ASCII survives.
            EXPECT_EQ(call(*servers, name, "echo", R"({"text":"hällo\n"})"), "hällo\n");
            EXPECT_EQ(call(*servers, name, "sum", R"({"a":1,"b":2})"), "{\"sum\":3}\n");
            EXPECT_EQ(call(*servers, name, "fails"), "it went wrong\n");
            EXPECT_EQ(call(*servers, name, "error"),
                      "MCP protocol error -32000: no such thing; data={\"a\":1}");
            EXPECT_EQ(call(*servers, name, "other_id"), "right\n");
            EXPECT_EQ(call(*servers, name, "twice"), "first\n");
            EXPECT_EQ(call(*servers, name, "noise"), "heard\n");
            EXPECT_NE(call(*servers, name, "garbled").find("its jsonrpc isn't \"2.0\""), std::string::npos);
            EXPECT_EQ(call(*servers, name, "region", R"({"region":"eu west"})"), "eu west\n");
            // The callback writes steps without a lock: it runs on the thread that waits in call,
            // so the value is settled when call returns. Each report overwrites the one before,
            // and the last one must be 3.
            int steps = 0;
            EXPECT_EQ(
                call(*servers, name, "progress", "{}",
                     {.progress = [&](const CallProgress& now) { steps = static_cast<int>(now.progress); }}),
                "done\n");
            EXPECT_EQ(steps, 3);
            // The person's side of a form: it checks the question that arrived and accepts with
            // filled-in content, which the tool then repeats in its result.
            CallHost person{.ask = [](const ServerQuestion& question, const Cancel&) -> Result<ServerAnswer> {
                EXPECT_EQ(question.message, "Who are you?");
                return ServerAnswer{ServerAnswer::Action::accept, R"({"name":"Ada"})"};
            }};
            EXPECT_EQ(call(*servers, name, "form", "{}", person), "accept Ada\n");
            // The same form, but the host has no ask callback. The call still finishes: the
            // question is declined with empty content, hence the space before the newline, and the
            // reason reaches the person through notice.
            std::string notice;
            EXPECT_EQ(call(*servers, name, "form", "{}",
                           {.notice = [&](const std::string& line) { notice = line; }}),
                      "decline \n");
            EXPECT_EQ(
                notice,
                "MCP server '" + name +
                    "' asked for input, and zelk declined it: it asks for input that zelk can't take here.");
        }
    }
}

TEST(McpServers, StartWhicheverQuestionTheyKnow) {
    auto http = test::McpHttpServer::start({.quiet = true});
    auto servers = start({child("strict", {"--strict"}), remote("web", http->url())});
    for (const char* name : {"strict", "web"}) {
        auto tools = servers->tools(name, Deadline::in_ms(60'000), Cancel::never());
        // On an error there is no why to print, so the message then ends after the server's name.
        EXPECT_TRUE(tools && tools->list) << name << ": " << (tools ? tools->why : "");
    }
}

TEST(McpServers, WhoClosesAQuestionIsntAskedTheOthers) {
    auto servers = start({child("a", {"--newer"})});
    int asked = 0;
    // Calling tools from inside ask also shows that a callback may use the same Servers again
    // while its own call is still running.
    CallHost person{.ask = [&](const ServerQuestion&, const Cancel&) -> Result<ServerAnswer> {
        ++asked;
        (void)servers->tools("a", {}, Cancel::never());  // by then all of them have come
        // A default answer is cancel, the first value of Action. It must settle the other two
        // questions as well.
        return ServerAnswer{};
    }};
    EXPECT_EQ(call(*servers, "a", "ask", R"({"times":3})", person),
              R"({"action":"cancel"}
{"action":"cancel"}
{"action":"cancel"}
)");
    // The tool got three answers, yet the person was asked once.
    EXPECT_EQ(asked, 1);
}

TEST(McpServers, NobodyWaitsLongForAListThatNeverCameBefore) {
    auto servers = start({child("secretive", {"--secretive"})});
    // Set before the loop, so it covers both rounds together. If either waited the full minute
    // again, the 30 seconds would be over.
    const Deadline soon = Deadline::in_ms(30'000);  // a first one waits a minute
    // The second round passes a default Deadline, with no limit of its own in milliseconds, and
    // must end with Timeout as well.
    for (const Deadline patience : {Deadline::in_ms(100), Deadline()}) {
        auto tools = servers->tools("secretive", patience, Cancel::never());
        EXPECT_TRUE(!tools && tools.error() == "Timeout");
    }
    EXPECT_FALSE(soon.passed());
}

TEST(McpServers, OneThatMisbehavesCostsOnlyItself) {
    ServerConfig slow = child("slow");
    // Low enough for the call to never below to run into it soon; the other servers keep their
    // minute.
    slow.operation_timeout_ms = 200;
    auto servers = start({child("good"),
                          slow,
                          child("bad"),
                          child("broken", {"--fail"}),
                          {.name = "missing", .command = {"/no/such/program"}}});
    // The quoted reply contains request id 3. A request to bad added before this one could change
    // the number and so the expected text.
    EXPECT_EQ(
        call(*servers, "bad", "deep"),
        "MCP protocol error -32600: invalid reply (it isn't valid JSON-RPC): "
        "{\"jsonrpc\":\"2.0\",\"id\":3,\"result\":{\"content\":[],\"structuredContent\":[[[[[[[[[[[[[...");
    EXPECT_EQ(call(*servers, "bad", "wide"),
              "wide ran and returned more than 8 MiB, over the 8 MiB zelk takes from one call; nothing was "
              "saved. Ask the "
              "tool for less, such as one page. zelk restarted the MCP server.");
    EXPECT_EQ(call(*servers, "bad", "die"),
              "MCP server 'bad' ended the call: the server went away. The tool may have run.");
    // The tool tells how many calls its process had before this one. Zero means a fresh process,
    // to which the lost call wasn't sent a second time.
    EXPECT_EQ(call(*servers, "bad", "calls"), "0\n") << "it was started again, and no call was sent again";
    EXPECT_EQ(call(*servers, "slow", "never"),
              "zelk stopped waiting for MCP server 'slow': it did not answer within its operation timeout. "
              "The tool may "
              "have run. Raise operation_timeout_ms for this server in its MCP config if it needs longer.");
    // Asked after the others have failed, to show that their trouble didn't reach this one.
    EXPECT_EQ(call(*servers, "good", "echo", R"({"text":"x"})"), "x\n");

    // Gives the reason why there is no list, or the error's name when tools itself fails. A server
    // that can't start is the first kind, a name that isn't configured the second.
    auto why = [&](const std::string& name) {
        auto tools = servers->tools(name, Deadline::in_ms(60'000), Cancel::never());
        return tools ? tools->why : std::string(tools.error().name);
    };
    EXPECT_EQ(why("broken"),
              "its process exited with code 3; its last stderr lines: \"can't start: no database\"");
    EXPECT_EQ(why("missing"), "its command was not found");
    EXPECT_EQ(why("other"), "UnknownServer");
}

TEST(McpServers, ACallCanBeGivenUpAndOnlyChangedServersEnd) {
    auto servers = start({child("a"), child("b")});
    EXPECT_EQ(call(*servers, "a", "echo", R"({"text":"x"})"), "x\n");
    Cancel cancel;
    // Cancelling from the progress callback makes sure that the call is already running at the
    // server when it is given up.
    const CallHost gives_up{.progress = [&](const CallProgress&) { cancel.request(); }};
    EXPECT_EQ(servers->call("b", "never", "{}", gives_up, cancel).why, CallOutcome::Why::cancelled);

    // Declared before the thread, so they outlive it: a jthread joins when it is destroyed, which
    // happens first.
    std::atomic<bool> asked = false, ended = false;
    std::jthread other([&] {
        auto go_on = [&] {
            asked = true;
            asked.notify_all();
        };
        call(*servers, "b", "never", "{}", {.progress = [&](const CallProgress&) { go_on(); }});
        ended = true;
        go_on();  // also where the server never started
    });
    // Waits for the first progress report, so that replace meets a call that is under way and not
    // one still waiting for its server.
    asked.wait(false);
    // a is configured as before and b gets another argument, so b alone counts as changed and its
    // running call must end.
    servers->replace(resolve_servers({child("a"), child("b", {"--newer"})}, "/"));
    other.join();
    EXPECT_TRUE(ended);
    // The one earlier call was the echo at the top. A restarted process would say 0.
    EXPECT_EQ(call(*servers, "a", "calls"), "1\n") << "it goes on as it was";
}

TEST(McpServers, AnHttpSessionIsRenewedAndABrokenStreamResumed) {
    auto http = test::McpHttpServer::start({});
    auto servers = start({remote("web", http->url())});
    EXPECT_EQ(call(*servers, "web", "cut"), "the rest\n");
    {
        // The server's own thread uses the session too, hence its mutex. With another name in
        // place, the client's session is no longer known.
        std::lock_guard lock(http->mutex);
        http->session = "another";  // it was started again, and knows nobody
    }
    // The caller notices nothing: a new session is opened and the call still gives its result. The
    // count of two below proves that it was renewed.
    EXPECT_EQ(call(*servers, "web", "echo", R"({"text":"x"})"), "x\n");
    EXPECT_EQ(http->sessions, 2);
    // Destroys the Servers, whose destructor ends what runs. The count is read right after, so the
    // session must have been ended by the time reset returns.
    servers.reset();
    EXPECT_EQ(http->ended_sessions, 1) << "the server needn't keep what nobody will ask for";

    // From here on the server wants a token. The calls above carried none, so this has to come
    // after them.
    http->server.options_.token = "secret";
    // Stands in for the environment and gives the same value for whatever name is looked up, so
    // the test doesn't depend on the machine's variables. The value differs from the token that
    // the server wants.
    const auto own_token = [](const char*) { return "old"; };
    ServerConfig with_token = remote("web", http->url());
    with_token.bearer_token_env = "TOKEN";
    auto refused = Servers::start(resolve_servers({with_token}, "/", own_token), {}).value();
    const auto why = refused->tools("web", Deadline::in_ms(60'000), Cancel::never());
    // A refused login is no error of tools: the result is there, without a list, and says that a
    // login is needed.
    EXPECT_TRUE(why->needs_sign_in);
    EXPECT_EQ(why->why, "web refused the saved login (invalid_token)");

    // Now without any token. The call's text tells the user how to log in, rather than that a
    // saved login was refused.
    servers = start({remote("web", http->url())});
    EXPECT_EQ(call(*servers, "web", "echo"),
              "MCP server 'web' needs a login. Ask the user to run zelk mcp login web in a terminal, then "
              "try again.");
    auto closed = start({remote("gone", "http://127.0.0.1:1/mcp")});
    auto tools = closed->tools("gone", Deadline::in_ms(60'000), Cancel::never());
    EXPECT_EQ(tools->why, "connection refused");
}

}  // namespace
}  // namespace zelk::extensions::mcp
