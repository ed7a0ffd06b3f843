/*
 * Drives the real program in its acp mode through AcpClient, while a ModelServer in the test's own
 * process plays the model, to see how several sessions share one process. The fixture writes
 * settings that point the program at that server; a test then queues model answers, sends requests
 * by session id and looks at the results, the updates and what the model was sent. Answers are
 * queued before the request or the permission that makes the program ask for them. Many tests open
 * more sessions to push an earlier one aside, and then use it again.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <future>

#include "base/json/writer.h"
#include "base/text/shell_quote.h"
#include "tests/acp_client.h"
#include "tests/built_program.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

// An editor that has all its threads in one process.
struct AcpThreads : ::testing::Test {
    // The members exist before this body runs, so the home and the server's address are known. The
    // settings are in place before a test starts the program.
    AcpThreads() { use_model(zelk.home, model.url("/v1")); }

    // What is passed as more goes in verbatim before the closing brace, so it has to begin with a
    // comma: of("s", R"(,"x":1)") gives {"sessionId":"s","x":1}.
    static std::string of(std::string_view session, std::string_view more = "") {
        return R"({"sessionId":")" + std::string(session) + "\"" + std::string(more) + "}";
    }
    // Only the text is quoted as JSON, so it may hold quotes and line breaks. The rest is pasted
    // behind the prompt array and needs its own leading comma.
    static std::string prompt(std::string_view session, std::string_view text, std::string_view more = "") {
        return of(session,
                  R"(,"prompt":[{"type":"text","text":)" + json::quoted(text) + "}]" + std::string(more));
    }
    static std::string mode(std::string_view session, std::string_view mode) {
        return of(session, R"(,"modeId":")" + std::string(mode) + "\"");
    }
    // Has the model write a file, and waits until the person is asked about that.
    int64_t begin_writing(AcpClient& client, const std::string& session, std::string_view file = "a") {
        std::optional<rpc::Id> asked;
        // The empty string leaves the question open. Its answer is sent by hand later, with the id
        // that is kept here.
        client.on_request = [&](const rpc::Frame& frame) {
            asked = frame.id;
            return std::string();
        };
        // Only the call is queued. A test that lets the write happen has to add the answer that
        // follows it before it calls answer().
        model.add({.text = "Writing.",
                   .calls = {{"write_file", R"({"content":"a","path":")" + std::string(file) + "\"}"}}});
        // This doesn't wait for the turn, which can't end before the question is answered. The
        // returned id is what client.answer() takes later.
        const int64_t id = client.request("session/prompt", prompt(session, "write a"));
        while (!asked) client.wait_for_next();
        // There is one place for this, so answer() always replies to the question of the latest
        // begin_writing().
        question = *asked;
        // The handler refers to a local variable of this function, so it must not stay behind when
        // the function returns.
        client.on_request = nullptr;
        return id;
    }
    // With "allow_once" the next write is asked about again; "allow_always" holds for the rest of
    // the session.
    void answer(AcpClient& client, std::string_view option = "allow_once") {
        client.send(rpc::result_line(
            question, R"({"outcome":{"outcome":"selected","optionId":")" + std::string(option) + R"("}})"));
    }

    Program zelk;
    // It starts without answers; each test adds its own, in the order in which the program will
    // ask for them.
    ModelServer model{std::vector<ModelAnswer>{}};
    rpc::Id question;
};

// The first turn is held at its question while the second session runs a whole turn. After that
// the first is steered and finished, and its text must not have mixed with the other's.
TEST_F(AcpThreads, ATurnGoesOnWhileAnotherSessionIsWorkedWith) {
    AcpClient client(zelk.command({"acp"}));
    const std::string first = client.open_session();
    (void)client.result("session/set_mode", mode(first, "ask"));
    // This needs the "ask" mode set above: without a question it would never return.
    const int64_t writing = begin_writing(client, first);

    const std::string second = client.new_session();
    // The first turn is stuck at its question and asks the model nothing, so the next request to
    // the model is the second session's and takes this answer.
    model.add({.text = "Beside it."});
    EXPECT_TRUE(client.result("session/prompt", prompt(second, "hello")).contains("end_turn"));
    // The first one is served as before.
    EXPECT_EQ(client.result("session/set_mode", mode(first, "ask")), "null");
    // This is sent without waiting, because the turn it is meant for still stands at its question.
    // Its answer is looked at after the turn's own.
    const int64_t steering =
        client.request("session/prompt", prompt(first, "in blue", R"(,"_meta":{"zelk":{"steer":true}})"));
    // It has to be queued before the permission is given, since the write is followed at once by
    // another request to the model.
    model.add({.text = "Written."});
    answer(client);
    EXPECT_EQ(client.answer(writing).result["stopReason"].text(), "end_turn");
    EXPECT_TRUE(client.answer(steering).result.raw().contains("absorbed"));
    EXPECT_EQ(client.text("agent_message_chunk", first), "Writing.\n\nWritten.");
    EXPECT_EQ(client.text("agent_message_chunk", second), "Beside it.");

    // It is closed by now. It comes back as it was: one that had to ask still has to.
    EXPECT_EQ(client.result("session/set_mode", mode(second, "full-access")), "null");
    // Full access was just given to the second session only. If the first had come back with that
    // mode, no question would come and this wouldn't return.
    const int64_t again = begin_writing(client, first, "b");
    // The steering text of the earlier turn is part of what the model is sent, so the session came
    // back with its history and not only with its mode.
    EXPECT_TRUE(model.requests().back().http.body.contains("in blue"));
    client.notify("session/cancel", of(first));
    EXPECT_EQ(client.answer(again).result["stopReason"].text(), "cancelled");

    EXPECT_EQ(client.result("session/close", of(second)), "{}");
    // A session that the client closed itself is refused, unlike one that was only set aside and
    // comes back when it is used.
    EXPECT_EQ(client.error("session/prompt", prompt(second, "hello?")), "-32602 Session is not active");
    EXPECT_EQ(client.leave().value, 0);
}

// Nothing was said in this session, so there is no turn to restore it from. Its system prompt and
// its chosen model must survive all the same, first through a load and then through a plain
// prompt.
TEST_F(AcpThreads, ASessionWithoutATurnComesBack) {
    AcpClient client(zelk.command({"acp", "--model", "tiny"}));
    (void)client.open_session();
    const std::string session =
        client.new_session(R"({"mcpServers":[],"systemPrompt":[{"type":"text","text":"Speak Latin."}]})");
    (void)client.result("session/set_config_option",
                        of(session, R"(,"configId":"model","value":"local/other")"));
    (void)client.new_session();
    // One more session was opened before this, so the load has to bring back the choice made
    // above, not the "tiny" of the command line.
    const std::string loaded = client.result("session/load", of(session, R"(,"mcpServers":[])"));
    EXPECT_TRUE(loaded.contains(R"("currentValue":"local/other")")) << loaded;
    (void)client.new_session();
    model.add({.text = "Salve."});
    EXPECT_TRUE(client.result("session/prompt", prompt(session, "who was Cicero?")).contains("end_turn"));
    // The choice "local/other" names the provider and then the model; the request carries the part
    // behind the slash.
    EXPECT_EQ(model.requests().back().model, "other");
    EXPECT_TRUE(model.requests().back().http.body.contains("Speak Latin."));
}

// Whatever the person can do with a thread that isn't the last one works as if it were.
TEST_F(AcpThreads, AThreadThatIsntTheLastOneIsStillThere) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string first = client.open_session();
    const int64_t writing = begin_writing(client, first);
    model.add({.text = "Written."});
    // The lasting permission matters at the end of the test, where the same session writes again
    // after others have been opened.
    answer(client, "allow_always");
    (void)client.answer(writing);
    // Each step below is preceded by this, so that every request meets the first session when it
    // isn't the latest one.
    auto leave_it = [&] { (void)client.new_session(); };

    leave_it();
    EXPECT_EQ(client.result("_zelk/session/rename", of(first, R"(,"title":"Errands")")), "{}");
    leave_it();
    constexpr std::string_view kStart = R"(,"cursor":{"offset":0,"seq":1,"part":0,"end":0,"endSeq":1})";
    EXPECT_TRUE(client.result("_zelk/session/history", of(first, kStart)).contains(R"("damaged":false)"));
    leave_it();
    EXPECT_EQ(client.result("_zelk/read_permission", of(first, R"(,"path":"/etc/hosts")")),
              R"({"decision":"ask"})");
    leave_it();
    // What was allowed for this session isn't asked again.
    model.add({.calls = {{"write_file", R"({"content":"b","path":"a"})"}}});
    model.add({.text = "Written again."});
    // Any question would now throw in the handler, so the turn below can only end well if the
    // earlier permission is still known.
    client.on_request = [](const rpc::Frame&) -> std::string { throw std::runtime_error("asked again"); };
    EXPECT_TRUE(client.result("session/prompt", prompt(first, "and b")).contains("end_turn"));
}

TEST_F(AcpThreads, AThreadsCommandsRunOnWhileAnotherOneIsWorkedWith) {
    AcpClient client(zelk.command({"acp", "--full-access"}));
    const std::string first = client.open_session();
    // A round takes two answers: the call, and the text that ends the turn. The last request is
    // therefore the one that carries the command's result back to the model.
    auto call = [&](const char* arguments) {
        model.add({.calls = {{"shell", arguments}}});
        model.add({.text = "So it is."});
        EXPECT_TRUE(client.result("session/prompt", prompt(first, "go on")).contains("end_turn"));
        return model.requests().back().http.body;
    };
    // A wait of one millisecond lets the turn go on while the command still sleeps, so the model
    // is given the name shell-1 to reach it by.
    EXPECT_TRUE(call(R"({"command":"sleep 60","yield_time_ms":1})").contains("shell-1"));
    for (int i = 0; i < 2; ++i) (void)client.new_session();
    // Stopping it by name works only if the command outlived the two sessions opened in between.
    const std::string seen = call(R"({"action":"stop","session_id":"shell-1"})");
    EXPECT_FALSE(seen.contains("ExecutionNotFound")) << seen;
}

TEST_F(AcpThreads, AThreadStaysInTheFolderThatItWorksIn) {
    namespace fs = std::filesystem;
    const std::string link = zelk.home / "now", first = zelk.home / "first", second = zelk.home / "second";
    for (const std::string& folder : {first, second}) fs::create_directory(folder);
    fs::create_directory_symlink(first, link);
    AcpClient client(zelk.command({"acp"}));
    (void)client.open_session();
    // The session is opened through the link, which points to the first folder at this time.
    const std::string session = client.new_session(R"({"mcpServers":[],"cwd":")" + link + "\"}");
    // It sets the session aside, brings it back with a prompt, and looks for the folder in what
    // the model was told.
    auto works_in = [&](const std::string& folder) {
        (void)client.new_session();
        (void)client.result("session/list", "{}");  // the thread is closed before this has its answer
        model.add({.text = "Here."});
        (void)client.result("session/prompt", prompt(session, "where are you?"));
        // The body is raw JSON, so the line break is a backslash and an n. It also ends the path:
        // without it, the home's path would match any folder inside the home.
        return model.requests().back().http.body.contains("workspace_root: " + folder + "\\n");
    };
    // The link now leads elsewhere. The session has to stay in the folder that the link meant when
    // it began.
    fs::remove(link);
    fs::create_directory_symlink(second, link);
    EXPECT_TRUE(works_in(first));
    fs::remove(first);
    // With its folder gone, the session works in the home instead. The second round is there to
    // show that this isn't told again.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(works_in(zelk.home.path()));
    const std::string said = client.text("agent_message_chunk", session);
    // The first and the last place are the same when the words occur no more than once.
    EXPECT_EQ(said.find("no longer exists"), said.rfind("no longer exists")) << "told once: " << said;
}

// Its provider's cache would be lost with each change of the tools.
TEST_F(AcpThreads, AThreadKeepsTheToolsOfItsServersWhileTheyStart) {
    AcpClient client(zelk.command({"acp"}));
    (void)client.open_session();
    // The first start finds no file and runs the server at once. A later start finds the file and
    // sleeps nine seconds first, which leaves time for a prompt before the server is there.
    const std::string starts =
        "[ -e started ] && sleep 9; touch started; exec " + shell_quote(built_program("mcp_server"));
    const std::string session =
        client.new_session(R"({"mcpServers":[{"name":"test","command":"/bin/sh","env":[],"args":["-c",)" +
                           json::quoted(starts) + "]}]}");
    // Each call costs a whole turn. It returns the tools as raw text, so that a change in their
    // order or spelling counts too.
    auto tools = [&] {
        model.add({.text = "Fine."});
        (void)client.result("session/prompt", prompt(session, "how are you?"));
        return std::string(json::Document::parse(model.requests().back().http.body)->root()["tools"].raw());
    };
    std::string all;
    // The server starts beside the session, so the first turns may not have its tools yet. What is
    // kept is the list of the turn that had them.
    ASSERT_TRUE(until([&] { return (all = tools()).contains("mcp_test_echo"); }));
    (void)client.new_session();
    // The session was set aside and its server starts slowly this time, yet the model has to be
    // sent the very same list.
    EXPECT_EQ(tools(), all);
}

// It is named by a small model, which may take longer than the turn.
TEST_F(AcpThreads, AThreadGetsItsTitleAlsoWhenAnotherBegins) {
    // It is declared before the server whose handler refers to it, so it is destroyed after it.
    std::promise<void> begun;
    ModelServer titles([&](const ModelRequest& request) {
        // Both kinds of request come to this server; the system prompt tells them apart. A request
        // for a title is held back until the test lets it go.
        if (!request.system.starts_with("Generate a short title")) return ModelAnswer{.text = "Bought."};
        begun.get_future().wait();
        return ModelAnswer{.text = "Milk and bread"};
    });
    // This replaces the fixture's settings before the program starts, with titles turned on and
    // the server above as the model.
    use_model(zelk.home, titles.url("/v1"), R"("session_titles":true,)");
    AcpClient client(zelk.command({"acp"}));
    const std::string first = client.open_session();
    (void)client.result("session/prompt", prompt(first, "please buy some milk and bread"));
    const std::string second = client.new_session();
    (void)client.result("session/set_mode", mode(second, "ask"));  // by now it would be closed
    // Only now can the title arrive, when the first session is no longer the latest one. It must
    // still be told to the client and be kept for the list.
    begun.set_value();
    client.wait_for(R"("title":"Milk and bread")");
    EXPECT_TRUE(client.result("session/list", "{}").contains(R"("title":"Milk and bread")"));
}

// While a request waits for a provider that never tells its models, whatever runs can be stopped.
TEST_F(AcpThreads, CancellingWaitsForNoOtherRequest) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string session = client.open_session();
    const int64_t writing = begin_writing(client, session);

    std::promise<void> asked;
    // The handler reports that it was reached and then answers nothing, for at most a minute.
    model.serve("/slow/models", [&](const http::ServerRequest&, http::Responder& out) {
        asked.set_value();
        out.wait(std::chrono::minutes(1));
    });
    // The settings change while the program runs, so only the session opened next is held up by
    // the slow provider.
    zelk.home.write(".zelk/settings.json",
                    R"({"provider":"slow","models":{"slow":"tiny"},"providers":{"slow":{"protocol":)"
                    R"("openai-chat-completions","auth":{"type":"none"},"fetch_models":true,"base_url":")" +
                        model.url("/slow") + R"("}}})");
    const int64_t opening = client.request("session/new", R"({"mcpServers":[]})");
    // Without this wait the stop could be handled before the new session is stuck, and the test
    // would show nothing.
    asked.get_future().wait();
    client.notify("session/cancel", of(session));
    EXPECT_EQ(client.answer(writing).result["stopReason"].text(), "cancelled");
    // A request is stopped by its own id, here the one of session/new. It had no answer until now.
    client.notify("$/cancel_request", R"({"requestId":)" + std::to_string(opening) + "}");
    (void)client.answer(opening);  // only now
}

// It may come while the session does, which has no turn then.
TEST_F(AcpThreads, AStopTellsWhetherItsPromptIsRecorded) {
    AcpClient client(zelk.command({"acp"}));
    std::string closed = client.open_session(), open = client.new_session();
    // Where the stop meets the session coming back is a matter of timing, so this is tried several
    // times.
    for (int i = 0; i < 6; ++i) {
        model.add({.text = "Hello."});
        (void)client.result("session/prompt", prompt(open, "hello"));
        const int64_t stopped = client.request("session/prompt", prompt(closed, "never mind"));
        // It follows the prompt at once, so it may come before the turn has begun or after.
        client.notify("session/cancel", of(closed));
        const rpc::Frame answer = client.answer(stopped);
        const json::Value about = answer.result["_meta"]["zelk"];
        EXPECT_TRUE(about["finishReason"] || about["recorded"]) << answer.result.raw();
        // The session just stopped is the latest one now, so the next round goes on with it and
        // stops the other.
        std::swap(open, closed);
    }
}

// Two photos are quickly too much for a message: whoever waits for its answer gets one.
TEST_F(AcpThreads, AMessageThatIsTooLongIsAnswered) {
    AcpClient client(zelk.command({"acp", "--full-access"}));
    const std::string session = client.open_session(
        R"({"libzelk":{"tools":[{"name":"look","description":"","inputSchema":{"type":"object"}}]}})");
    // Nine MiB, which is 9437184 bytes, is more than a message may have.
    const std::string photos(9 << 20, 'x');
    EXPECT_EQ(client.error("session/prompt", prompt(session, photos)), "-32600 Request frame too large");
    // Here the id stands behind the nine MiB and is a string. The error must carry it all the
    // same, or the client would wait forever.
    client.send(R"({"jsonrpc":"2.0","method":"session/prompt","params":)" + prompt(session, photos) +
                R"(,"id":"a-1"})");
    EXPECT_EQ(client.answer(rpc::Id("a-1")).error["message"].text(), "Request frame too large");

    // The same limit from the other side: the client's answer to a tool call is too long. The
    // model is told so as the result of the call, and the turn goes on.
    client.on_request = [&](const rpc::Frame&) { return R"({"content":")" + photos + "\"}"; };
    model.add({.calls = {{"look", "{}"}}});
    model.add({.text = "Too much to see."});
    EXPECT_TRUE(client.result("session/prompt", prompt(session, "look")).contains("end_turn"));
    EXPECT_EQ(model.requests().back().results.back(), "Host tool result exceeded the configured limit");
}

}  // namespace
}  // namespace zelk::test
