/*
 * Checks that engines share servers through one owner process and that its switchboard keeps them
 * apart. The first tests start real owners and servers in a temporary state folder, and kill or
 * mislead them. Those of the switchboard feed it messages by hand and compare the steps it queues,
 * written as short text, with no process or socket involved. The last one sends messages through
 * their text form and back.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

#include "base/files/file.h"
#include "base/net/unix_socket.h"
#include "base/text/cut.h"
#include "base/text/shell_quote.h"
#include "engine/extensions/mcp/calls/call_result.h"
#include "engine/extensions/mcp/owner/find_owner.h"
#include "engine/extensions/mcp/owner/frame_pipe.h"
#include "engine/extensions/mcp/owner/switchboard.h"
#include "engine/extensions/mcp/runtime/registry.h"
#include "engine/extensions/mcp/runtime/servers.h"
#include "tests/built_program.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::extensions::mcp {
namespace {

// Two engines of one user, and who runs their servers.
struct McpOwner : ::testing::Test {
    // `words` go to the server's command line and so into its launch; engines made with the same
    // words share a server.
    std::shared_ptr<Servers> engine(std::vector<std::string> words = {}, bool forms = true) {
        ServerConfig server{.name = "test", .command = {test::built_program("mcp_server")}};
        server.command.insert(server.command.end(), words.begin(), words.end());
        return Servers::start(resolve_servers({server}, "/"), {.forms = forms, .state_folder = home.path()})
            .value();
    }
    static std::string call(Servers& servers, const std::string& tool, const std::string& arguments = "{}",
                            const CallHost& host = {}) {
        auto text = render_call(servers.call("test", tool, arguments, host, Cancel::never()),
                                {.server = "test", .tool = tool, .as_record = false});
        return text ? text->text : std::string(text.error().name);
    }
    // Comes in as one more engine for a moment and reads the pid from the welcome. 0 means that no
    // owner could be reached or understood.
    pid_t owner() {
        auto connection = connect_unix(home / ("run/" + owner_names().socket), Deadline::in_ms(60'000), {});
        if (!connection) return 0;
        (void)write_frame(*connection, write_message(EngineMessage(Hello{1})), {}, {});
        auto text = read_frame(*connection, 4096, Deadline::in_ms(60'000), {});
        auto message = text ? read_owner_message(*text) : std::unexpected(text.error());
        return message ? static_cast<pid_t>(std::get<Welcome>(*message).pid) : 0;
    }

    // A new folder for each test, so no test meets another's owner. As a member of the fixture it
    // outlives the engines, which are locals of the tests.
    test::TempFolder home;
};

TEST_F(McpOwner, RunsAServerOnceForAllEngines) {
    auto one = engine(), two = engine();
    EXPECT_EQ(call(*one, "echo", R"({"text":"hällo"})"), "hällo\n");
    EXPECT_EQ(call(*two, "calls"), "1\n") << "the same server heard both";
    auto tools = two->tools("test", Deadline::in_ms(60'000), Cancel::never());
    ASSERT_TRUE(tools && tools->list);
    EXPECT_EQ(tools->list->tools.size(), 22u);
    EXPECT_EQ(tools->list->instructions, "Be kind.");
    EXPECT_EQ(two->states()->front().status.phase, ServerPhase::ready);
    EXPECT_EQ(peek_at_owner(home.path(), {one->states()->front().key}).at(0).tools, 22u);

    const CallHost person{.ask = [](const ServerQuestion&, const Cancel&) -> Result<ServerAnswer> {
        return ServerAnswer{ServerAnswer::Action::accept, R"({"name":"Ada"})"};
    }};
    EXPECT_EQ(call(*one, "form", "{}", person), "accept Ada\n");
    // This engine joins the same server but says that it can't show forms, so the board declines
    // for it.
    EXPECT_EQ(call(*engine({}, false), "form", "{}", person), "decline \n") << "nobody can be asked there";

    // Asked while `two` is still here: owner() connects too, and after the last engine's end it
    // would count as a new one.
    const pid_t owner = this->owner();
    one.reset();
    EXPECT_EQ(call(*two, "echo", R"({"text":"x"})"), "x\n") << "one engine's end is nothing to the other";
    two.reset();
    EXPECT_TRUE(test::ends(owner)) << "after the last one";
}

TEST_F(McpOwner, ItsEndCostsTheCallsThatItCarried) {
    auto servers = engine();
    EXPECT_EQ(call(*servers, "echo", R"({"text":"x"})"), "x\n");
    const pid_t first = owner();
    ASSERT_GT(first, 0);
    // The first progress proves that the call is under way in the server, so the owner dies in the
    // middle of it and the outcome has to leave open whether the tool ran.
    EXPECT_EQ(
        call(*servers, "never", "{}", {.progress = [&](const CallProgress&) { ::kill(first, SIGKILL); }}),
        "MCP server 'test' ended the call: the server went away. The tool may have run.");
    EXPECT_EQ(call(*servers, "echo", R"({"text":"y"})"), "y\n") << "another one was started";
    EXPECT_NE(owner(), first);
}

TEST_F(McpOwner, ItsViolentEndLeavesNoServerBehind) {
    // exec keeps the shell's pid, so the file names the server itself.
    const std::string start =
        "echo $$ > " + home / "pid" + "; exec " + shell_quote(test::built_program("mcp_server")) + " --deaf";
    auto servers =
        Servers::start(resolve_servers({{.name = "test", .command = {"/bin/sh", "-c", start}}}, "/"),
                       {.state_folder = home.path()})
            .value();
    EXPECT_EQ(call(*servers, "echo", R"({"text":"x"})"), "x\n");
    // Written before the server started, so it is there once a call was answered.
    const pid_t server = std::stoi(read_file(home / "pid", 100).value());
    ::kill(owner(), SIGKILL);
    // SIGKILL lets the owner clean up nothing: the server has to end without its help.
    EXPECT_TRUE(test::ends(server));
}

TEST_F(McpOwner, WithoutOneTheServersRunHere) {
    // A plain file where the owner's folder belongs, so that no owner can open its lock or socket
    // there.
    home.write("run", "in the way");
    const ServerConfig one{.name = "test", .command = {test::built_program("mcp_server")}},
        later{.name = "later", .command = {test::built_program("mcp_server"), "--newer"}};
    auto servers = Servers::start(resolve_servers({one, later}, "/"), {.state_folder = home.path()}).value();
    EXPECT_EQ(call(*servers, "echo", R"({"text":"x"})"), "x\n");
    ::unlink((home / "run").c_str());
    std::this_thread::sleep_for(std::chrono::milliseconds(1000));  // before that nobody looks again
    // A server not used until now makes for a new search, and `held` below shows that an owner has
    // it this time.
    EXPECT_TRUE(servers->tools("later", Deadline::in_ms(60'000), Cancel::never())->list);
    EXPECT_TRUE(peek_at_owner(home.path(), {servers->states()->back().key}).at(0).held)
        << "one failed search isn't for ever";
}

TEST_F(McpOwner, WhoSaysNonsenseIsSentAwayAlone) {
    auto servers = engine();
    EXPECT_EQ(call(*servers, "echo", R"({"text":"x"})"), "x\n");
    // Broken JSON, an unknown type, another version, and nesting 70 deep.
    for (const std::string& text : {std::string("{"), std::string(R"({"v":2,"t":"nothing"})"),
                                    std::string(R"({"v":1,"t":"hello","pid":1})"), std::string(70, '[')}) {
        auto connection = connect_unix(home / ("run/" + owner_names().socket), Deadline::in_ms(60'000), {});
        ASSERT_TRUE(connection);
        (void)write_frame(*connection, text, {}, {});
        (void)read_frame(*connection, 4096, Deadline::in_ms(60'000), {});  // welcome
        // The owner's leave() drops the pipe, so the stream ends right after the welcome.
        EXPECT_EQ(read_frame(*connection, 4096, Deadline::in_ms(60'000), {}).error().name, "EndOfStream")
            << text;
    }
    EXPECT_EQ(call(*servers, "calls"), "1\n");
}

// --- who is told what ---

struct Board : Switchboard {
    Launch launch{.name = "db", .command = {"db"}, .environment = {{"A", "\xff"}}};
    // Made once from the launch above; tests that rename the launch have to make their own key.
    const std::string key = key_text(launch);

    void enter(uint32_t engine, bool answers = true) { hear(engine, Hold{launch, answers, answers}); }
    void call(uint32_t engine, uint32_t id) { hear(engine, StartCall{id, key, "query", "{}"}); }
    // Each step in short: "→2 called 7", "start 1", "decline 3".
    std::string said() {
        std::vector<std::string> all;
        // take() empties the queue, so each said() tells what came since the one before. A bare
        // "→2" is a tell of some other kind, such as ServerChanged.
        for (const Step& step : take()) {
            if (auto* tell = std::get_if<Tell>(&step)) {
                std::string text = "→" + std::to_string(tell->engine);
                if (auto* ended = std::get_if<CallEnded>(&tell->message))
                    text += " called " + std::to_string(ended->call);
                if (auto* asks = std::get_if<ServerAsks>(&tell->message))
                    text += " asks for " + std::to_string(asks->calls.at(0));
                if (std::holds_alternative<Refused>(tell->message)) text += " refused";
                if (std::holds_alternative<Withdrawn>(tell->message)) text += " withdrawn";
                all.push_back(std::move(text));
            } else if (std::holds_alternative<ServersChanged>(step)) {
                // Counted when read, not when queued: several changes taken together show the same
                // number.
                all.push_back(std::to_string(launches().size()) + " run");
            } else if (auto* start = std::get_if<StartCall>(&step)) {
                all.push_back("start " + std::to_string(start->id));
            } else if (auto* cancel = std::get_if<CancelCall>(&step)) {
                all.push_back("cancel " + std::to_string(cancel->id));
            } else if (auto* answer = std::get_if<AnswerQuestion>(&step)) {
                all.push_back(answer->action + " " + std::to_string(answer->question));
            }
        }
        return join(all, ", ");
    }
    // `call` 0 is a question that names no call; then `calls`, in the board's numbers, have to
    // show whose it is.
    void ask(uint64_t question, std::vector<uint32_t> calls, uint32_t call = 0) {
        hear(ServerAsks{
            .server = key, .question = {.number = question, .call = call}, .calls = std::move(calls)});
    }
};

TEST(McpSwitchboard, KeepsEnginesApart) {
    Board board;
    board.enter(1);
    EXPECT_EQ(board.said(), "1 run");
    board.enter(2);
    EXPECT_EQ(board.said(), "→2") << "it hears how the server is";
    board.call(3, 1);
    EXPECT_EQ(board.said(), "→3 refused, →3 called 1") << "it doesn't hold that server";
    // Both engines call it 7; the board makes it 1 and 2, the numbers that the registry's events
    // use below.
    board.call(1, 7);
    board.call(2, 7);
    EXPECT_EQ(board.said(), "start 1, start 2");

    board.ask(5, {1, 2});
    EXPECT_EQ(board.said(), "decline 5") << "it could be either's";
    board.ask(6, {}, 2);
    EXPECT_EQ(board.said(), "→2 asks for 7");
    // Ignored, and question 6 stays open: it is declined only when engine 2 goes.
    board.hear(1, AnswerQuestion{6, "accept", "{}"});
    EXPECT_EQ(board.said(), "") << "it was asked somebody else";
    board.hear(1, CancelCall{7});
    EXPECT_EQ(board.said(), "cancel 1");
    board.hear(CallEnded{1, {}});
    EXPECT_EQ(board.said(), "→1 called 7");

    board.gone(2);
    EXPECT_EQ(board.said(), "decline 6, cancel 2");
    // Call 2 belongs to nobody by now, so its end is told to no one.
    board.hear(CallEnded{2, {}});
    EXPECT_EQ(board.said(), "");
    board.gone(1);
    EXPECT_EQ(board.said(), "0 run");
}

TEST(McpSwitchboard, HasRoomForOnlySoMuch) {
    Board board;
    // One more than an engine may hold: names 0 to 31 get in, 32 is refused.
    for (size_t i = 0; i <= Switchboard::kMostHeld; ++i) {
        board.launch.name = std::to_string(i);
        board.enter(1);
    }
    EXPECT_TRUE(board.said().ends_with("32 run, →1 refused"));
    board.launch.name = "0";
    // Numbers 0 to 24 are 25 calls. The one with 23 starts as 24, and the one with 24 is over the
    // limit and is both refused and ended.
    for (uint32_t i = 0; i <= Switchboard::kMostCallsOfOne; ++i)
        board.hear(1, StartCall{i, key_text(board.launch), "query", "{}"});
    EXPECT_TRUE(board.said().ends_with("start 24, →1 refused, →1 called 24"));
}

TEST(McpMessages, ArriveAsTheyWere) {
    // Bytes that aren't UTF-8 and an empty word have to come through unchanged, because the key is
    // made from the launch.
    const Launch launch{.name = "db",
                        .mod = "notes",
                        .command = {"db", "", "ü\xff\n"},
                        .folder = "/a",
                        .environment = {{"PATH", "/\xe4"}},
                        .start_ms = 1,
                        .idle_ms = 2,
                        .hard_ms = 3};
    auto hold = read_engine_message(write_message(EngineMessage(Hold{launch, true, false})));
    ASSERT_TRUE(hold);
    EXPECT_EQ(std::get<Hold>(*hold).launch, launch) << "or it would have another key";

    const CallEnded ended{UINT32_MAX, {.kind = CallOutcome::Kind::error, .code = -32000, .message = "no"}};
    auto read = read_owner_message(write_message(OwnerMessage(ended)));
    ASSERT_TRUE(read);
    EXPECT_EQ(std::get<CallEnded>(*read).outcome.code, -32000);
    EXPECT_EQ(std::get<CallEnded>(*read).call, UINT32_MAX);
    EXPECT_EQ(read_owner_message(R"({"v":2,"t":"progress","id":1})").error().name, "Malformed");
    EXPECT_EQ(read_owner_message(R"({"v":3,"t":"welcome","owner":1})").error().name, "UnsupportedVersion");
}

}  // namespace
}  // namespace zelk::extensions::mcp
