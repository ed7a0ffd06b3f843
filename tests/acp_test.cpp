/*
 * Tests what one client sees of the acp mode, with the real program on one side and a scripted
 * model on the other. The fixture starts the model's server and writes settings that name it; each
 * test starts the program through AcpClient, opens or loads a session, and sends prompts. Checks
 * look both ways: at results and updates sent to the client, and at the requests that reached the
 * model. Model answers are used in the order they were added, so they are queued before the
 * request that needs them. Tests of what is kept end one process before the next one loads its
 * session.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/folder.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "tests/acp_client.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

using test::AcpClient;
using test::ModelAnswer;
using test::ModelServer;

// The real program with a declared connection to a model of the test's own.
class Acp : public testing::Test {
protected:
    // The test framework builds the fixture without arguments, so the script needs a default. The
    // server is running before its address is written to the settings.
    explicit Acp(std::vector<ModelAnswer> script = {}) : model(std::move(script)) {
        use_model(zelk.home, model.url("/v1"));
    }

    // The text is quoted as JSON, while more is pasted in as it is and has to begin with a comma:
    // R"(,"_meta":{})" ends up beside the prompt.
    std::string prompt_params(std::string_view session, std::string_view text, std::string_view more = "") {
        return R"({"sessionId":")" + std::string(session) + R"(","prompt":[{"type":"text","text":)" +
               json::quoted(text) + "}]" + std::string(more) + "}";
    }

    test::Program zelk;
    ModelServer model;
};

TEST_F(Acp, ServesAPlainClientAPromptWithACallAndAQuestion) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string session = client.open_session();
    // The client calls this for each request of the program and sends back what it returns as the
    // result. The checks in here run only if a question comes, which the --ask above brings about.
    client.on_request = [](const rpc::Frame& frame) {
        EXPECT_EQ(frame.method, "session/request_permission");
        EXPECT_EQ(frame.params["toolCall"]["rawInput"]["path"].text(), "new.txt");
        EXPECT_EQ(frame.params["options"].size(), 3u);
        // The question has to show the start of the new file as a diff, so that the person knows
        // what is allowed.
        const std::string_view told = frame.params["toolCall"]["content"][0]["content"]["text"].text();
        EXPECT_TRUE(told.starts_with("```diff\n+1\n+2\n")) << "what will be written\n" << told;
        EXPECT_TRUE(told.contains("every file")) << "what the answer for the session covers";
        return R"({"outcome":{"outcome":"selected","optionId":"allow_once"}})";
    };
    // This is JSON text, quotes included, and its \n are escapes rather than line breaks. It can
    // be put into the arguments and the expected update as it stands, and be compared with the
    // file once that is quoted.
    const std::string content = R"("1\n2\n3\n4\n5\n6\n7\n8\n9\n")";  // more than a card shows
    model.add({.calls = {{"write_file", R"({"path":"new.txt","content":)" + content + "}"}}});
    model.add({.text = "Written.", .reasoning = "That was easy."});
    std::string result = client.result("session/prompt", prompt_params(session, "write a file"));
    // The usage stands right behind the reason. Only its start is compared, as the numbers may
    // differ.
    EXPECT_TRUE(result.starts_with(R"({"stopReason":"end_turn","usage":{"totalTokens":)")) << result;
    EXPECT_EQ(json::quoted(zelk.home.read("new.txt")), content);
    EXPECT_EQ(client.text("agent_message_chunk"), "Written.");
    // The updates are joined into one text, because the checks ask only whether something was
    // told, not where.
    std::string all;
    for (const std::string& update : client.updates()) all += update + "\n";
    EXPECT_TRUE(all.contains(R"("sessionUpdate":"tool_call","toolCallId":)")) << all;
    // The model gave a relative path, but the client is told the absolute one. The old text is
    // null because there was no such file.
    EXPECT_TRUE(all.contains(R"("type":"diff","path":")" + zelk.home.path() +
                             R"(/new.txt","oldText":null,"newText":)" + content +
                             R"(,"_meta":{"zelk":{"oldLines":[],"newLines":[[0,1]]}})"))
        << all;
    EXPECT_EQ(client.leave().value, 0);
}

// The window opens a session long before its first prompt; the person may have changed the mode in a
// terminal.
TEST_F(Acp, BeginsInNoModeThatAllowsMoreThanThePersonWants) {
    AcpClient client(zelk.command({"acp"}));
    const std::string session = client.open_session();
    // The program and its session run already with the earlier settings, and no prompt was sent
    // yet. The mode must be read again for the first turn, or the write below would go through
    // without a question.
    test::use_model(zelk.home, model.url("/v1"), R"("session_titles":false,"permission_mode":"ask",)");
    int asked = 0;
    client.on_request = [&](const rpc::Frame&) {
        ++asked;
        // The write is turned down, after which the model still gets its turn to say something.
        return R"({"outcome":{"outcome":"cancelled"}})";
    };
    model.add({.calls = {{"write_file", R"({"path":"new.txt","content":"x"})"}}});
    model.add({.text = "No."});
    (void)client.result("session/prompt", prompt_params(session, "write a file"));
    EXPECT_EQ(asked, 1);
    // The client has to hear of the change as well, or it would go on showing the mode that the
    // session was opened with.
    client.wait_for(R"("currentModeId":"ask")");
}

TEST_F(Acp, SaysWhetherATurnCameToItsEnd) {
    AcpClient client(zelk.command({"acp", "--full-access"}));
    const std::string session = client.open_session();
    // This answer was cut off by its length, in the middle of a word. The program has to ask for
    // the rest and join both without a gap: "forty-t" and "wo" make "forty-two".
    model.add({.text = "forty-t", .finish = "length"});
    model.add({.text = "wo"});
    std::string result = client.result("session/prompt", prompt_params(session, "how many?"));
    // The turn was completed by a second answer, so it counts as delivered. That the limit was
    // reached is told in the text, behind the answer.
    EXPECT_TRUE(result.ends_with(R"("_meta":{"zelk":{"delivered":true,"finishReason":"assistant"}}})"))
        << result;
    const std::string said = client.text("agent_message_chunk");
    EXPECT_TRUE(said.starts_with("forty-two\n\nThe reply reached its output limit")) << said;

    // Nothing creates the file, so the same command fails four times in a row. No closing text is
    // queued behind them.
    for (int i = 0; i < 4; ++i)
        model.add({.calls = {{"shell", R"({"action":"run","command":"test -e ready"})"}}});
    result = client.result("session/prompt", prompt_params(session, "wait for it"));
    // To the protocol this is an ordinary end. Only the field of our own says that the turn did
    // not do what it was asked for.
    EXPECT_TRUE(result.contains(R"("stopReason":"end_turn")") && result.contains(R"("delivered":false)"))
        << result;
}

TEST_F(Acp, BringsTheModelsQuestionsToTheClient) {
    AcpClient client(zelk.command({"acp"}));
    const std::string session = client.open_session();
    client.on_request = [](const rpc::Frame& frame) {
        EXPECT_TRUE(frame.params["toolCall"]["_meta"]["zelk"]["question"].boolean().value_or(false));
        // The questions come one at a time. The first is answered by the number of an option,
        // counted from zero, so q1 is "Right"; the second is answered with words of the person's
        // own behind the __text__: prefix.
        const bool first = frame.params["toolCall"]["title"].text() == "Which one?";
        return std::string(R"({"outcome":{"outcome":"selected","optionId":")") +
               (first ? "q1" : "__text__:as you like") + "\"}}";
    };
    // It ends with the brace that closes a question, so each question below is opened before it
    // and not closed again.
    const std::string options = R"("options":[{"label":"Left"},{"label":"Right"}]})";
    model.add({.calls = {{"ask_user_question", R"({"questions":[{"question":"Which one?",)" + options +
                                                   R"(,{"question":"How?",)" + options + "]}"}}});
    model.add({.text = "Good."});
    (void)client.result("session/prompt", prompt_params(session, "ask me"));
    // The answers reach the model as JSON inside a JSON string, so their quotes have a backslash
    // in the raw body.
    const std::string sent = model.requests().back().http.body;
    EXPECT_TRUE(sent.contains(R"(\"answer\":\"Right\")")) << sent;
    EXPECT_TRUE(sent.contains(R"(\"answer\":\"as you like\")")) << sent;
    EXPECT_EQ(client.leave().value, 0);
}

// A client that stops a turn closes what the turn had asked. That is no answer of the person.
TEST_F(Acp, TellsAStopFromAnAnswer) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string session = client.open_session();
    const std::string closed = R"({"outcome":{"outcome":"cancelled"}})";
    // The handler below reads this at each question, so clearing it later changes what the same
    // handler does.
    bool stops = true;
    client.on_request = [&](const rpc::Frame&) {
        // The stop is sent before the handler returns, so it reaches the program ahead of the
        // closed question. The outcome alone would look the same in both cases.
        if (stops) client.notify("session/cancel", R"({"sessionId":")" + session + "\"}");
        return stops ? closed : R"({"outcome":{"outcome":"cancelled"},"_meta":{"zelk":{"byPolicy":true}}})";
    };
    const std::string question =
        R"({"questions":[{"question":"Which?","options":[{"label":"Left"},{"label":"Right"}]}]})";
    // A question of the model and a question for permission wait in different ways for the person;
    // both have to end as a stopped turn.
    for (const test::ModelCall& call :
         {test::ModelCall{"ask_user_question", question},
          test::ModelCall{"shell", R"({"action":"run","command":"touch x"})"}}) {
        // No second answer is queued, because a stopped turn must not go back to the model.
        model.add({.calls = {call}});
        // Otherwise the second round would find the updates of the first and pass by them.
        client.forget_updates();
        EXPECT_TRUE(client.result("session/prompt", prompt_params(session, "go")).contains("cancelled"));
        // One single update has to carry all three: the failed status, the word for the person,
        // and the mark that it was stopped.
        EXPECT_TRUE(std::ranges::any_of(client.updates(), [](const std::string& update) {
            return update.contains(R"("status":"failed")") && update.contains(R"("text":"Cancelled")") &&
                   update.contains(R"("zelk":{"stopped":true})");
        })) << join(client.updates(), "\n");
    }
    // From here on the question is closed by a policy, without a stop. The turn has to go on and
    // tell the model that it can't ask now.
    stops = false;  // and nobody is in front of this one
    model.add({.calls = {{"ask_user_question", question}}});
    model.add({.text = "Left, then."});
    (void)client.result("session/prompt", prompt_params(session, "ask me"));
    // The last result of the last request is what the model was told in place of an answer.
    EXPECT_TRUE(model.requests().back().results.back().starts_with("(ask_user_question is only available"));
}

// What the agent reads first, it does afterwards. Nothing has failed.
TEST_F(Acp, TellsWhatNeverRanFromWhatFailed) {
    // The folder has instructions of its own that the agent has not read when it first writes
    // there. The write is put off for that reason.
    zelk.home.write("sub/AGENTS.md", "Be brief.");
    model.add({.calls = {{"write_file", R"({"path":"sub/a","content":"a"})"}}});
    model.add({.text = "Later."});
    AcpClient client(zelk.command({"acp", "--full-access"}));
    const std::string session = client.open_session();
    (void)client.result("session/prompt", prompt_params(session, "go"));
    const std::string updates = join(client.updates(), "\n");
    // A call that was put off has its own mark, so that a client doesn't show it as a failure.
    EXPECT_TRUE(updates.contains(R"("refused":true)")) << updates;
}

// Each thing a client can get wrong costs it an answer, and nothing else.
TEST_F(Acp, AnswersWhatItCantUse) {
    // It isn't valid JSON, and is used by one of the cases below, which opens a session in that
    // folder.
    zelk.home.write("broken/.zelk.json", "{");
    // A wrong value must stop the program from serving, not make it fall back on some mode. The
    // error names what is accepted.
    AcpClient misled(zelk.command({"acp"}, {"ZELK_PERMISSION_MODE=all"}));
    EXPECT_EQ(misled.error("initialize", R"({"protocolVersion":1})"),
              "-32600 ZELK_PERMISSION_MODE accepts ask, auto, or full-access");
    // This is a second home whose only provider takes its key from a variable that isn't set.
    zelk.home.write(
        "keyless/settings.json",
        R"({"provider":"one","models":{"one":"m"},"providers":{"one":{"protocol":"openai-responses",)"
        R"("base_url":"https://example.org","auth":{"type":"bearer","env":"NO_SUCH_KEY"}}}})");
    // The error comes with the very first request, so the person learns what is missing before
    // writing a prompt.
    AcpClient keyless(zelk.command({"acp"}, {"ZELK_HOME=" + zelk.home / "keyless"}));
    const std::string missing = keyless.error("initialize", R"({"protocolVersion":1})");
    EXPECT_TRUE(missing.contains("is unavailable: NO_SUCH_KEY is not set.")) << missing;
    AcpClient client(zelk.command({"acp"}));
    EXPECT_EQ(client.error("session/new", "{}"), "-32600 Not initialized. Call initialize first.");
    // The version has to be a number. The refused request leaves the connection uninitialized, so
    // opening the session below still works.
    EXPECT_EQ(client.error("initialize", R"({"protocolVersion":"1"})"), "-32602 Invalid initialize params");
    const std::string session = client.open_session();
    // The object is left open behind a comma, and each case adds its fields and the closing brace.
    const std::string ours = R"({"sessionId":")" + session + R"(",)";
    struct Case {
        std::string_view method;
        std::string params, error;
    };
    // All cases go to the same process and session, so each one also shows that the errors before
    // it did no harm. The first relies on the session having been opened above, which initialized
    // the connection.
    for (const Case& c : std::vector<Case>{
             {"initialize", R"({"protocolVersion":1})", "-32600 Already initialized"},
             {"session/remove", "{}", "-32601 Method not found"},
             {"session/new", R"({"cwd":"here"})", "-32602 cwd must be an absolute path"},
             {"session/new", R"({"cwd":"/no/such/folder"})", "-32602 cwd must name an existing directory"},
             {"session/new", R"({"cwd":")" + zelk.home.path() + R"(/broken"})",
              "-32602 Workspace settings for cwd could not be loaded"},
             {"session/new", R"({"mcpServers":7})", "-32602 mcpServers must be an array"},
             {"session/load", R"({"sessionId":"none","mcpServers":[]})", "-32602 Session not found"},
             {"session/load", R"({"sessionId":"../x","mcpServers":[]})", "-32602 Invalid session ID"},
             {"session/new", R"({"mcpServers":[{"name":"a","command":"a","args":[],"env":[]}]})",
              "-32602 MCP server command must be an absolute executable path"},
             {"session/prompt", R"({"sessionId":"x","prompt":[]})", "-32602 Session is not active"},
             {"session/prompt", ours + R"("prompt":[]})", "-32602 Empty prompt"},
             {"session/prompt", ours + R"("prompt":[{"type":"text","text":"/compact"}]})",
              "-32600 No context to compact."},
             {"session/prompt", ours + R"("prompt":[{"type":"image","mimeType":"image/png","data":"QUJD"}]})",
              "-32602 Invalid image prompt block"},
             {"session/set_mode", ours + R"("modeId":"Ask"})", "-32602 Unknown mode"},
             {"session/set_config_option", ours + R"("configId":"fast","value":true})",
              "-32602 Missing value"},
             {"session/set_config_option", ours + R"("configId":"effort","value":"high"})",
              "-32602 Reasoning effort is unavailable for the active model"},
             {"session/list", R"({"cursor":"x"})", "-32602 Invalid params"},
             {"_zelk/session/history", ours + R"("cursor":{"offset":0}})", "-32602 Invalid history request"}})
        EXPECT_EQ(client.error(c.method, c.params), c.error) << c.method;

    // Neither this nor the three lines after it waits for an answer. What counts is that the close
    // below is still served.
    client.send("{broken");
    // One byte more than 8 MiB, and blank, so there is no id in it that could be answered.
    client.send(std::string((8 << 20) + 1, ' '));
    client.notify("session/cancel", R"({"sessionId":"other"})");
    // An answer to a request that was never made has to be passed over.
    client.send(R"({"jsonrpc":"2.0","id":77,"result":{}})");  // nobody asked
    EXPECT_EQ(client.result("session/close", ours + R"("x":1})"), "{}");
    EXPECT_EQ(client.leave().value, 0);
}

// What a client shows of files for the agent, the agent could have read.
TEST_F(Acp, SaysWhatTheAgentMayRead) {
    use_model(zelk.home, model.url("/v1"),
              R"("permission":{"read":{"secret/**":"deny","notes/**":"ask","/etc/hosts":"allow"}},)");
    // Each word is the decision for one of the paths below, in their order. With --ask, for
    // instance, a.css is allowed, secret/b.css is denied by its rule, and /etc/passwd is asked
    // about as no rule names it. Full access allows all six.
    for (const auto& [mode, words] : {std::pair("--ask", "allow deny deny allow ask deny"),
                                      std::pair("--full-access", "allow allow allow allow allow allow")}) {
        AcpClient client(zelk.command({"acp", mode}));
        const std::string session = client.open_session();
        auto ask = [&](const std::string& path) {
            return R"({"sessionId":")" + session + R"(","path":)" + json::quoted(path) + "}";
        };
        std::string said;
        for (const std::string& path :
             {zelk.home / "a.css", zelk.home / "secret/b.css", zelk.home / "notes", std::string("/etc/hosts"),
              std::string("/etc/passwd"), zelk.home / ".zelk/settings.json"}) {
            // The parsed document is kept in a variable, because the decision is read out of it on
            // the next line.
            const auto answer = json::Document::parse(client.result("_zelk/read_permission", ask(path)));
            said += (said.empty() ? "" : " ") + std::string((*answer)["decision"].text());
        }
        EXPECT_EQ(said, words) << mode;
        // A relative path is refused in either mode, even though the same file was allowed by its
        // full path.
        EXPECT_EQ(client.error("_zelk/read_permission", ask("a.css")), "-32602 Invalid params");
    }
}

// People read what a command printed, as it runs and when the session is opened again, not the model's JSON.
TEST_F(Acp, ShowsWhatCommandsPrinted) {
    // The command is left unfinished: the test adds the exit status and closes the string and the
    // object. It prints JSON on one stream and, on the other, a byte that isn't UTF-8, given as
    // octal 377.
    const std::string run = R"({"action":"run","command":"echo '{\"a\":1}'; printf 'tw\\377\\n' >&2; exit )";
    std::string session;
    // The same checks serve the running turn and the session loaded later, so both have to show
    // the same.
    auto shows_both = [](const AcpClient& client) {
        std::string all;
        for (const std::string& update : client.updates()) all += update + "\n";
        // Status 0 gives the completed call and status 3 the failed one, with the same output in
        // both. The byte 377 appears as \xff, and the two streams are joined in one text.
        for (std::string_view status : {"completed", "failed"})
            EXPECT_TRUE(all.contains(R"("status":")" + std::string(status) +
                                     R"(","content":[{"type":"content","content":{"type":"text","text":)" +
                                     R"("{\"a\":1}\ntw\\xff\n"}}])"))
                << status << all;
        EXPECT_FALSE(all.contains("output_delta")) << all;
        // That command prints nothing, so its exit code is all there is to show.
        EXPECT_TRUE(all.contains(R"("text":"exit code 4")")) << "nothing else says why it failed\n" << all;
        // The command colours its word. The text has to be exactly "red", without the escape
        // sequences around it.
        EXPECT_TRUE(all.contains(R"("text":"red")")) << all;
    };
    {
        AcpClient client(zelk.command({"acp", "--full-access"}));
        // The id is kept outside the block, as the second process loads the session by it after
        // the first has ended.
        session = client.open_session();
        for (const char* status : {"0", "3"}) model.add({.calls = {{"shell", run + status + "\"}"}}});
        model.add({.calls = {{"shell", R"({"action":"run","command":"exit 4"})"}}});
        model.add({.calls = {{"shell", R"({"action":"run","command":"printf '\\033[31mred\\033[0m'"})"}}});
        model.add({.text = "Done."});
        (void)client.result("session/prompt", prompt_params(session, "run both"));
        shows_both(client);
        EXPECT_EQ(client.leave().value, 0);
    }
    // This process never ran the commands, so all it shows comes from what was recorded.
    AcpClient client(zelk.command({"acp"}));
    (void)client.result("initialize", R"({"protocolVersion":1})");
    (void)client.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})");
    shows_both(client);
    EXPECT_EQ(client.leave().value, 0);
}

// What one process did, the next one shows: the turn as it ran, and the words that were its own.
TEST_F(Acp, BringsBackSessions) {
    std::string session;
    {
        AcpClient client(zelk.command({"acp"}));
        session = client.open_session();
        // The session is open already; the file is read only when the model calls for it.
        zelk.home.write("notes.txt", "remember the milk\n");
        model.add({.text = "Looking.", .calls = {{"read_file", R"({"path":"notes.txt"})"}}});
        model.add({.text = "Milk."});
        (void)client.result("session/prompt",
                            R"({"sessionId":")" + session + R"(","prompt":[{"type":"text","text":"see"},)" +
                                R"({"type":"resource_link","uri":"file:///a%20b","name":"a b"},)" +
                                R"({"type":"resource","resource":{"uri":"file:///b.pdf","blob":"aGk="}},)" +
                                R"({"type":"resource","resource":{"uri":"/c\nd","text":"of c"}}]})");
        // A link and a file with binary content are only named, while a file with text is named
        // and followed by its text. The line break in the last name is written as \x0a, so a name
        // can't begin a line of its own in the prompt.
        EXPECT_EQ(model.requests().front().prompt,
                  "see\nFile: file:///a%20b\nFile: file:///b.pdf\nFile: /c\\x0ad\nof c");
        EXPECT_EQ(client.leave().value, 0);
    }
    AcpClient client(zelk.command({"acp"}));
    (void)client.result("initialize", R"({"protocolVersion":1})");
    // The link leads to the folder that the program itself runs in. The session is found only if
    // the folder is compared after the link is followed.
    EXPECT_TRUE(client.result("session/list", R"({"cwd":"/proc/self/cwd/"})").contains(session));  // a link
    // The object is left open here, so that requests can add fields before they close it.
    const std::string which = R"({"sessionId":")" + session + R"(","mcpServers":[])";
    std::string result = client.result("session/load", which + "}");
    EXPECT_TRUE(result.starts_with(R"({"configOptions":[)")) << result;
    EXPECT_EQ(client.text("agent_message_chunk"), "Looking.Milk.");
    EXPECT_TRUE(client.text("user_message_chunk").starts_with("see\nFile: "));
    // The replay keeps the order of the turn: the prompt, then the text, then the call, which is
    // the third update. Its title is made for people and not the tool's name.
    EXPECT_TRUE(client.updates()[2].contains(R"("title":"Read notes.txt","kind":"read")"))
        << client.updates()[2];
    const std::vector<std::string> replayed = client.updates();
    // The session belongs to the process that has loaded it, so a second one is turned away
    // instead of writing to it as well.
    EXPECT_EQ(zelk.run({"ask", "--resume", session, "go on"}).err,
              "zelk ask: another zelk is using that session; close it there and try again\n");

    client.forget_updates();
    (void)client.result("session/resume", which + "}");
    // A resume takes up the session without a replay, unlike the load above.
    EXPECT_EQ(client.text("agent_message_chunk"), "");
    // The same in pages: the newest one holds it all.
    client.forget_updates();
    result = client.result("session/load", which + R"(,"historyPages":true})");
    // The empty object means that there is no older page to ask for.
    EXPECT_TRUE(result.ends_with(R"("_meta":{"zelk":{}}})")) << result;
    EXPECT_EQ(client.text("agent_message_chunk"), "Looking.Milk.");

    // The spaces around the title are dropped, as the list shows below.
    EXPECT_EQ(client.result("_zelk/session/rename", which + R"(,"title":" Errands "})"), "{}");
    EXPECT_TRUE(client.result("session/list", "{}").contains(R"("title":"Errands")"));
    model.add({.text = "Yes."});
    (void)client.result("session/prompt", prompt_params(session, "go on"));
    // The model is sent what the earlier process had recorded, not only the new prompt.
    EXPECT_TRUE(model.requests().back().http.body.contains("Looking."));

    // This is the summary that the model writes when it is asked to compact the session. It is
    // queued first, since /compact makes a request of its own.
    model.add({.text = "In between: read the notes."});
    EXPECT_TRUE(client.result("session/prompt", prompt_params(session, "/compact")).contains("end_turn"));
    model.add({.text = "Still."});
    (void)client.result("session/prompt", prompt_params(session, "still there?"));
    // From now on the summary stands for what came before it. What the model had read from the
    // file is no longer sent.
    EXPECT_TRUE(model.requests().back().http.body.contains("read the notes."));
    EXPECT_FALSE(model.requests().back().http.body.contains("remember the milk"));
}

// A running turn hears what is sent for it, refuses another prompt, and ends when it is told to.
TEST_F(Acp, SteersAndCancelsATurn) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string session = client.open_session();
    const std::string steer = R"(,"_meta":{"zelk":{"steer":true}})";
    // Both answers are queued before the turn starts: the call that leads to the question, and the
    // words after the refusal.
    model.add({.calls = {{"write_file", R"({"path":"a","content":"a"})"}}});
    model.add({.text = "As you wish."});
    std::optional<rpc::Id> question;
    // The question is left open by the empty string, and its id kept, so that the test can do
    // other things while the turn waits.
    client.on_request = [&](const rpc::Frame& frame) {
        question = frame.id;
        return std::string();
    };
    // The last id is dropped first. Otherwise the second use would return at once with the
    // question of the first turn.
    auto wait_for_question = [&] {
        question.reset();
        while (!question) client.wait_for_next();
    };
    int64_t prompt = client.request("session/prompt", prompt_params(session, "begin"));
    wait_for_question();
    // Without the steer mark, a second prompt is refused while the turn runs, and so is the list
    // of sessions.
    EXPECT_EQ(client.error("session/prompt", prompt_params(session, "another")),
              "-32600 Prompt already in progress");
    EXPECT_EQ(client.error("session/list", "{}"), "-32600 Prompt already in progress");
    // This one isn't refused, but it gets its answer only together with the turn, so the test must
    // not wait for it here.
    int64_t steering = client.request("session/prompt", prompt_params(session, "in blue", steer));
    EXPECT_EQ(client.result("session/set_mode", R"({"sessionId":")" + session + R"(","modeId":"ask"})"),
              "null");
    // No such option was offered. Whatever isn't a clear yes has to count as a no.
    client.send(rpc::result_line(*question, R"({"outcome":{"outcome":"selected","optionId":"what"}})"));
    EXPECT_EQ(client.answer(prompt).result["stopReason"].text(), "end_turn");
    EXPECT_EQ(client.answer(steering).result.raw(),
              R"({"stopReason":"end_turn","_meta":{"zelk":{"steering":"absorbed"}}})");
    EXPECT_TRUE(model.requests().back().http.body.contains("in blue"));
    // The turn ended well, so the missing file has to be checked for by itself.
    EXPECT_FALSE(Folder::open(zelk.home.path())->exists("a").value()) << "an unclear answer is no leave";

    // A question that is never answered holds up its own turn only.
    model.add({.calls = {{"write_file", R"({"path":"b","content":"b"})"}}});
    prompt = client.request("session/prompt", prompt_params(session, "once more"));
    wait_for_question();
    // It comes when the turn has nothing left but the question, and the stop follows before the
    // model could be given it. Its sender is told that it was dropped.
    steering = client.request("session/prompt", prompt_params(session, "too late", steer));
    client.notify("session/cancel", R"({"sessionId":")" + session + R"("})");
    EXPECT_EQ(client.answer(prompt).result["stopReason"].text(), "cancelled");
    EXPECT_TRUE(client.answer(steering).result.raw().contains("dropped"));
    // The answer comes after its turn was cancelled. It must not upset the program, which still
    // ends with 0.
    client.send(rpc::result_line(*question, R"({"outcome":{"outcome":"selected","optionId":"allow_once"}})"));
    EXPECT_EQ(client.leave().value, 0);
}

// Editors know nothing of our own updates: to their people, a turn that waits would look like one that hangs.
TEST_F(Acp, TellsThatItWaitsForAModel) {
    // The two rounds differ only in what the client says it can take.
    for (const bool takes_notices : {false, true}) {
        AcpClient client(zelk.command({"acp"}));
        const std::string session =
            client.open_session(takes_notices ? R"({"session":{"notices":{}}})" : "{}");
        // The first request fails with a status that is worth another try, so the program waits
        // and asks again. The second answer then ends the turn.
        model.add({.status = 503});
        model.add({.text = "Here I am."});
        (void)client.result("session/prompt", prompt_params(session, "hello"));
        const std::string said = client.text("agent_message_chunk");
        EXPECT_TRUE(said.ends_with("Here I am.")) << said;
        // The wait is told as text of the agent only to a client that didn't say it takes notices.
        // The other one must not find it among the words of the model.
        EXPECT_EQ(said.contains("retrying in"), !takes_notices) << said;
    }
}

// A rule that is ignored could be one that denies something.
TEST_F(Acp, TellsEveryEditorWhatSettingsAreIgnored) {
    // A proxy of this kind isn't used, so the variable counts as a setting that is ignored.
    AcpClient client(zelk.command({"acp"}, {"HTTPS_PROXY=socks5://127.0.0.1:1"}));
    (void)client.open_session();
    (void)client.result("session/list", "{}");
    // The person is told in the agent's text, which every editor shows, though no prompt was sent
    // yet.
    const std::string said = client.text("agent_message_chunk");
    EXPECT_TRUE(said.contains("HTTPS_PROXY")) << said;
}

TEST_F(Acp, TellsWhyAProviderRefused) {
    AcpClient client(zelk.command({"acp"}));
    const std::string session = client.open_session();
    // A filter is no failure: the person can ask otherwise.
    model.add({.text = "Well", .finish = "content-filter"});
    // The protocol has a stop reason of its own for this, so the request gets a result and not an
    // error.
    EXPECT_TRUE(client.result("session/prompt", prompt_params(session, "tell me")).contains("refusal"));
    EXPECT_TRUE(client.text("agent_message_chunk").contains("Blocked by the content filter."));

    // The message is made of three parts: what the status means, the status itself, and the
    // provider's own words.
    model.add({.status = 403, .body = R"({"error":{"message":"not yours"}})"});
    EXPECT_EQ(client.error("session/prompt", prompt_params(session, "hello")),
              "-32603 API access denied · HTTP 403 · not yours");
    // A single prompt uses up both answers, since the program tries once more before it gives up.
    for (int i = 0; i < 2; ++i)  // the second time with a credential that was looked up anew
        model.add({.status = 401,
                   .body = R"({"error":{"message":"Incorrect API key provided","code":"invalid_api_key"}})"});
    // The text is used twice: for the error that the running client gets, and for what a later
    // process shows.
    const std::string why =
        "configured provider authentication failed · HTTP 401 · Check the connection's auth in "
        "~/.zelk/settings.json. The provider says: Incorrect API key provided";
    EXPECT_EQ(client.error("session/prompt", prompt_params(session, "hello")), "-32603 " + why);
    EXPECT_EQ(client.leave().value, 0);

    // The first process has left, so the session is free to be loaded. The failure was recorded
    // with the turn and is shown again.
    AcpClient later(zelk.command({"acp"}));
    (void)later.result("initialize", R"({"protocolVersion":1})");
    (void)later.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})");
    EXPECT_TRUE(later.text("agent_message_chunk").ends_with("Failed: " + why));
}

// The client's own tools are the model's as well, and take the place of ours.
TEST_F(Acp, RunsToolsAtTheClient) {
    AcpClient client(zelk.command({"acp", "--full-access"}));
    // The client says what tools it has when it connects. This one bears the name of a tool that
    // the program has itself.
    const std::string session = client.open_session(
        R"({"libzelk":{"instructions":"Be brief.","tools":[{"name":"read_file","description":"Reads a tab",)"
        R"("inputSchema":{"type":"object","properties":{"tab":{"type":"integer"}}}}]}})");
    client.on_request = [](const rpc::Frame& frame) {
        EXPECT_EQ(frame.method, "libzelk/tool_call");
        // The model wrote the number as a string. The schema asks for an integer, so "2" is turned
        // into 2 before the client sees it.
        EXPECT_EQ(frame.params["input"].raw(), R"({"tab":2})") << "a number, as its schema says";
        return R"({"content":"the second tab"})";
    };
    model.add({.calls = {{"read_file", R"({"tab":"2"})"}}});
    model.add({.text = "Seen."});
    (void)client.result("session/prompt", prompt_params(session, "what is there?"));
    const auto requests = model.requests();
    // The checks below use both requests by their index, so the test stops here if one is missing.
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[1].results, std::vector<std::string>{"the second tab"});
    // One tool of that name, not two: the description found below is the client's.
    EXPECT_EQ(std::ranges::count(requests[0].tools, "read_file"), 1);
    EXPECT_TRUE(requests[0].http.body.contains("Reads a tab"));
    EXPECT_TRUE(requests[0].http.body.contains("Be brief."));
}

// Who was allowed to take a picture may look at it, and at nothing beside it.
TEST_F(Acp, AClientsToolHandsOverFiles) {
    // It lies outside the session's folder, so reading there has to be asked about unless
    // something allows it.
    const test::TempFolder pictures;
    pictures.write("taken", "the screen");
    pictures.write("other", "a letter");
    AcpClient client(zelk.command({"acp", "--ask"}));
    // The tool is declared to do nothing that needs a permission, so calling it brings no question
    // by itself.
    const std::string session = client.open_session(
        R"({"libzelk":{"tools":[{"name":"look","description":"Takes a picture","inputSchema":{"type":"object"},)"
        R"("effects":[{"kind":"nothing"}]}]}})");
    std::vector<std::string> asked;
    client.on_request = [&](const rpc::Frame& frame) -> std::string {
        // The result names one file as readable. Only that file is opened up by it, not the folder
        // around it.
        if (frame.method == "libzelk/tool_call")
            return R"({"content":"ok","readable":[")" + pictures.path() + R"(/taken"]})";
        asked.emplace_back(frame.params["toolCall"]["rawInput"]["path"].text());
        return R"({"outcome":{"outcome":"cancelled"}})";
    };
    model.add({.calls = {{"look", "{}"}}});
    // Both files lie side by side and are read in the same way; only the first was handed over.
    for (const char* name : {"taken", "other"})
        model.add({.calls = {{"read_file", R"({"path":")" + pictures.path() + "/" + name + "\"}"}}});
    model.add({.text = "Seen."});
    (void)client.result("session/prompt", prompt_params(session, "what is there?"));
    // This is the whole list of questions. The call of the client's tool and the file it named
    // must not be in it.
    EXPECT_EQ(asked, std::vector{pictures.path() + "/other"});
}

// What a client's tool does is asked about as if the shell or a file tool did it, and "always" covers no
// more.
TEST_F(Acp, AsksByWhatAClientsToolDoes) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    // Each effect says when it holds, what kind of thing the call does and which field names its
    // subject. The second tool declares nothing, so nothing is known of what it does.
    const std::string session = client.open_session(
        R"({"libzelk":{"tools":[{"name":"task","description":"Runs things","inputSchema":{"type":"object"},)"
        R"("effects":[{"when":["action=list"],"kind":"nothing"},)"
        R"({"when":["action=start"],"kind":"command","subject":"command","folder":"cwd"},)"
        R"({"when":["action=save"],"kind":"write","subject":"path"},)"
        R"({"when":["action=look"],"kind":"open","subject":"url"},)"
        R"({"when":["action=plan"],"kind":"other","bound":["access"]}]},)"
        R"({"name":"odd","description":"Who knows","inputSchema":{"type":"object"}}]}})");
    // With everything that is asked allowed for good.
    std::vector<std::string> asked;
    client.on_request = [&](const rpc::Frame& frame) -> std::string {
        // Calls that run at the client come through the same handler as the questions, and must
        // not be counted as such.
        if (frame.method == "libzelk/tool_call") return R"({"content":"done"})";
        asked.emplace_back(frame.params["toolCall"]["rawInput"].raw());
        // Three options mean that a lasting permission is among them. Where it isn't offered, the
        // call is allowed once.
        const bool always = frame.params["options"].size() == 3;
        return std::string(R"({"outcome":{"outcome":"selected","optionId":")") +
               (always ? "allow_always" : "allow_once") + "\"}}";
    };
    // It holds one call and whether it has to bring up a question, given all that was allowed
    // before it.
    struct Case {
        std::string tool, arguments;
        bool asks;
    };
    // The order matters, as each yes covers later calls. Saving "a" is asked about and covers "b"
    // but not "../b", which leaves the folder. The command "make" covers itself with a timeout,
    // but neither another folder nor "make clean". Allowing example.org says nothing of
    // localhost.example.org. As %68 is an h, the file address and /etc/hosts are the same file and
    // asked about once.
    const std::vector<Case> cases{
        {"task", R"({"action":"list"})", false},
        {"task", R"({"action":"start","command":"make"})", true},
        {"task", R"({"action":"start","command":"make","timeout":5})", false},
        {"task", R"({"action":"start","command":"make","cwd":"/"})", true},
        {"task", R"({"action":"start","command":"make clean"})", true},
        {"task", R"({"action":"save","path":"a"})", true},
        {"task", R"({"action":"save","path":"b"})", false},
        {"task", R"({"action":"save","path":"../b"})", true},
        {"task", R"({"action":"look"})", false},
        {"task", R"({"action":"look","url":":3000"})", false},
        {"task", R"({"action":"look","url":"http://127.0.0.1:3000/a"})", false},
        {"task", R"({"action":"look","url":"https://example.org/a"})", true},
        {"task", R"({"action":"look","url":"example.org/b"})", false},
        {"task", R"({"action":"look","url":"localhost.example.org"})", true},
        {"task", R"({"action":"look","url":"file:///etc/%68osts?a"})", true},
        {"task", R"({"action":"look","url":"/etc/hosts"})", false},
        {"task", R"({"action":"plan","access":"read"})", true},
        {"task", R"({"action":"plan","access":"read","name":"x"})", false},
        {"task", R"({"action":"plan","access":"full"})", true},
        {"task", R"({"action":"list","actions":[{"action":"start","command":"x"}]})", true},
        {"odd", R"({"do":"this"})", true},
        {"odd", R"({"do":"this"})", false},
        {"odd", R"({"do":"that"})", true},
        {"shell", R"({"action":"run","command":"true"})", true},
        {"shell", R"({"action":"run","command":"true","timeout_ms":9000})", false},
        {"shell", R"({"action":"run","command":"true","cwd":".zelk"})", true},
        {"shell", R"({"action":"run","command":"true","profile":"clean"})", true}};
    // All calls come in one answer, so they belong to the same turn and are asked about in the
    // order of the table.
    ModelAnswer calls;
    for (const Case& c : cases) calls.calls.push_back({c.tool, c.arguments});
    model.add(calls);
    model.add({.text = "Done."});
    (void)client.result("session/prompt", prompt_params(session, "go"));
    std::vector<std::string> expected;
    // Only the calls that should ask are expected, and in the same order. A missing question is
    // found as well as one too many.
    for (const Case& c : cases)
        if (c.asks) expected.push_back(c.arguments);
    EXPECT_EQ(asked, expected);
}

// A search shows nothing that reading would have to ask for.
TEST_F(Acp, SearchesByTheRulesForReading) {
    // The rules differ on purpose: files named .env are denied, those in mine are asked about, and
    // all that is reached through link is denied.
    use_model(
        zelk.home, model.url("/v1"),
        R"("session_titles":false,"permission":{"read":{"*.env":"deny","mine/*":"ask","link/*":"deny"}},)");
    zelk.home.write("work/.env", "KEY=1");
    zelk.home.write("work/mine/a", "KEY=2");
    zelk.home.write("work/b/c", "KEY=3");
    // The link leads to b, whose file may be read under its own name but not by way of the link.
    ASSERT_EQ(::symlink("b", (zelk.home / "work/link").c_str()), 0);
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string session = client.open_session("{}", json::quoted(zelk.home / "work"));
    // It counts the questions of the whole turn. Each one is answered with a yes for that one
    // time.
    size_t questions = 0;
    client.on_request = [&](const rpc::Frame&) {
        ++questions;
        return R"({"outcome":{"outcome":"selected","optionId":"allow_once"}})";
    };
    // The five calls are in one answer, so their results come back together and can be told apart
    // by their index.
    model.add({.calls = {{"grep_files", R"({"pattern":"KEY"})"},
                         {"grep_files", R"({"pattern":"KEY","path":".env"})"},
                         {"grep_files", R"({"pattern":"KEY","path":"mine/a"})"},
                         {"read_file", R"({"path":"link/c"})"},
                         {"edit_file", R"({"path":".env","old_string":"KEY=2","new_string":""})"}}});
    model.add({.text = "Done."});
    (void)client.result("session/prompt", prompt_params(session, "search"));
    const std::vector<std::string> results = model.requests().back().results;
    ASSERT_EQ(results.size(), 5u);
    // Only b/c is searched without a question. The two left out are .env and mine/a; the search
    // says how many there are, but neither names nor quotes them.
    EXPECT_EQ(results[0],
              "[grep] 1 matches for KEY\n - b/c:1: KEY=3\n"
              "... left out 2 files that may not be read without permission\n");
    EXPECT_FALSE(results[1].contains("KEY=1")) << results[1];
    // Named directly, this file is asked about instead of left out, and after the yes it is
    // searched.
    EXPECT_TRUE(results[2].contains("KEY=2")) << results[2];
    // The rule is applied to the path that was given, though the file behind it is readable as
    // b/c.
    EXPECT_FALSE(results[3].contains("KEY=3")) << results[3];
    EXPECT_FALSE(results[4].contains("not found")) << results[4];  // that would tell, guess by guess
    // The only question was for mine/a. What a rule denies is turned down without asking the
    // person.
    EXPECT_EQ(questions, 1u);
}

// Keys take a yes, which whoever attaches one has said.
TEST_F(Acp, ReadsWhatIsAttached) {
    zelk.home.write(".ssh/a", "KEY=1");
    zelk.home.write(".ssh/b", "KEY=2");
    AcpClient client(zelk.command({"acp", "--ask"}));
    // The --ask above makes the program ask before it reads one of these files.
    const std::string session = client.open_session();
    size_t questions = 0;
    client.on_request = [&](const rpc::Frame&) {
        ++questions;
        // Every question gets a no, so whatever is read below was read without one.
        return R"({"outcome":{"outcome":"selected","optionId":"reject_once"}})";
    };
    // Both keys are asked for in the same way, but only the first is attached to the prompt.
    model.add({.calls = {{"read_file", R"({"path":".ssh/a"})"}, {"read_file", R"({"path":".ssh/b"})"}}});
    model.add({.text = "Done."});
    (void)client.result("session/prompt", R"({"sessionId":")" + session +
                                              R"(","prompt":[{"type":"text","text":"look"},)" +
                                              R"({"type":"resource_link","name":"a","uri":"file://)" +
                                              zelk.home.path() + R"(/.ssh/a"}]})");
    const std::vector<std::string> results = model.requests().back().results;
    ASSERT_EQ(results.size(), 2u);
    // Attaching the file counts as the permission to read it. The one beside it still brings up
    // the question, and is refused.
    EXPECT_TRUE(results[0].contains("KEY=1")) << results[0];
    EXPECT_FALSE(results[1].contains("KEY=2")) << results[1];
    EXPECT_EQ(questions, 1u);
}

// It comes without a file, but tools and other agents need one.
TEST_F(Acp, APictureHasAFileForTheModel) {
    AcpClient client(zelk.command({"acp"}));
    // The content only starts like a picture. What matters is that the same bytes come back out of
    // the file.
    const std::string session = client.open_session(), picture = "GIF89a and so on";
    model.add({.text = "A dot."});
    (void)client.result("session/prompt",
                        R"({"sessionId":")" + session +
                            R"(","prompt":[{"type":"image","mimeType":"image/gif","data":")" +
                            base64(picture) + "\"}]}");
    const std::string prompt = model.requests().back().prompt;
    // The path stands between the quotes behind "saved at". The position found is moved past these
    // words, so the path runs from there to the next quote.
    const size_t path = prompt.find("saved at \"") + std::string_view("saved at \"").size();
    // The file is read while the program still runs. The limit of 100 bytes is more than the
    // picture has.
    EXPECT_EQ(read_file(prompt.substr(path, prompt.find('"', path) - path), 100), picture) << prompt;

    // This picture comes without data, only with a name that the client knows it by. The model is
    // told that name.
    model.add({.text = "What is it?"});
    (void)client.result("session/prompt",
                        R"({"sessionId":")" + session +
                            R"(","prompt":[{"type":"image","mimeType":"image/png","sourceRef":"p1"}]})");
    EXPECT_TRUE(model.requests().back().prompt.contains(R"(Host source reference: "p1")"));
}

// A small model names the session after its first prompt that says something; what a person calls it stays.
TEST_F(Acp, GetsATitleFromAModel) {
    // The server answers both the chat and the request for a title, and tells them apart by the
    // system prompt.
    ModelServer titles([](const test::ModelRequest& request) {
        if (!request.system.starts_with("Generate a short title")) return ModelAnswer{.text = "Bought."};
        // The title is made from the person's own words. Of the attached file only the name is
        // passed on, not its text.
        EXPECT_EQ(request.prompt, "please buy\nFile: file:///list.txt\nfor my mother")
            << "a file may be long";
        // The stars are markup, and have to be gone from the title that the client is told.
        return ModelAnswer{.text = "**Milk and bread**"};
    });
    use_model(zelk.home, titles.url("/v1"), R"("session_titles":true,)");
    AcpClient client(zelk.command({"acp"}));
    const std::string session = client.open_session();
    (void)client.result("session/prompt", prompt_params(session, "hi"));
    (void)client.result("session/prompt", prompt_params(session, "/help with what there is to buy"));
    // The one request is the answer to "hi". Neither the greeting nor the command has led to a
    // request for a title.
    EXPECT_EQ(titles.requests().size(), 1u) << "a command is no prompt";
    (void)client.request("session/prompt",
                         R"({"sessionId":")" + session +
                             R"(","prompt":[{"type":"text","text":"please buy"},{"type":"resource",)"
                             R"("resource":{"uri":"file:///list.txt","text":"milk, and bread"}},)"
                             R"({"type":"text","text":"for my mother"}]})");
    // The title comes on its own, beside the turn, so the test waits for it and not for the answer
    // to the prompt.
    client.wait_for(R"("title":"Milk and bread")");
    EXPECT_TRUE(client.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})")
                    .starts_with("{"));
    // After a load the title is told near the end of the replay; whether it is the last update or
    // the one before isn't fixed here.
    EXPECT_TRUE(client.updates().back().contains("Milk and bread") ||
                client.updates()[client.updates().size() - 2].contains("Milk and bread"));
}

// Three processes share one session: the first is killed in the middle of an answer, the second
// shows what was kept and goes on with it, and the third shows both parts.
TEST_F(Acp, KeepsTheStartOfAnAnswerWhenItIsKilled) {
    std::string session;
    {
        AcpClient client(zelk.command({"acp"}));
        session = client.open_session();
        // The pieces are 21 bytes long, just the length of "The first half of it.", so " And"
        // comes as a second piece. After that the server says nothing more, and the turn stays
        // open.
        model.add(
            {.text = "The first half of it. And", .end = test::ModelAnswer::End::silent, .piece_bytes = 21});
        (void)client.request("session/prompt", prompt_params(session, "tell me"));
        // Once the second piece is here, the first one has gone through the program as well, and
        // the process can be killed.
        client.wait_for(" And");
        ::kill(client.process().pid(), SIGKILL);
    }
    AcpClient client(zelk.command({"acp"}));
    (void)client.result("initialize", R"({"protocolVersion":1})");
    const std::string which = R"({"sessionId":")" + session + R"(","mcpServers":[])";
    (void)client.result("session/load", which + "}");
    // The finished sentence was kept and the beginning of the next was not. A note says why the
    // answer ends there.
    EXPECT_EQ(client.text("agent_message_chunk"),
              "The first half of it.\n\nzelk stopped before this turn finished");
    // The request below has no prompt of its own. Its mark tells the program to go on with the
    // turn that was broken off.
    model.add({.text = "The second."});
    (void)client.result("session/prompt",
                        R"({"sessionId":")" + session + R"(","_meta":{"zelk":{"continueRecovery":true}}})");
    // The model is given the kept part, so that it can go on from there.
    EXPECT_TRUE(model.requests().back().http.body.contains("The first half of it."));
    EXPECT_EQ(client.leave().value, 0);

    AcpClient later(zelk.command({"acp"}));
    (void)later.result("initialize", R"({"protocolVersion":1})");
    (void)later.result("session/load", which + "}");
    // The third process shows a line between the two parts in place of the note that the turn was
    // broken off.
    EXPECT_EQ(later.text("agent_message_chunk"),
              "The first half of it.\n\nResuming the interrupted request\n\nThe second.");
}

// A client that goes amid turns leaves them open; the next one can go on with them.
TEST_F(Acp, LeavesTurnsThatTheNextClientGoesOnWith) {
    // The ids have to outlive the first client, as the second one loads the sessions by them.
    std::vector<std::string> sessions;
    {
        AcpClient client(zelk.command({"acp", "--ask"}));
        sessions.push_back(client.open_session());
        sessions.push_back(client.new_session());
        for (const std::string& session : sessions) {
            // With --ask, the write waits for a permission that the client never gives, so the
            // turn stays open.
            model.add({.text = "First this.", .calls = {{"write_file", R"({"path":"a","content":"a"})"}}});
            (void)client.request("session/prompt", prompt_params(session, "do two things"));
            // The call has reached the client by now, so there is something to be left behind.
            client.wait_for(R"("sessionUpdate":"tool_call")");
            // Without this, the wait of the second round would be satisfied by the call of the
            // first session.
            client.forget_updates();
        }
        // The program ends in order even though two turns are still waiting for an answer.
        EXPECT_EQ(client.leave().value, 0);
    }
    AcpClient client(zelk.command({"acp"}));
    (void)client.result("initialize", R"({"protocolVersion":1})");
    for (const std::string& session : sessions) {
        (void)client.result("session/load", R"({"sessionId":")" + session + R"(","mcpServers":[]})");
        // The text is taken by session, as this process shows both one after the other.
        const std::string shown = client.text("agent_message_chunk", session);
        EXPECT_TRUE(shown.ends_with("zelk stopped before this turn finished")) << shown;
        client.wait_for(R"("refused":true)");  // it didn't fail: it never ran
        client.forget_updates();
        model.add({.text = "And that."});
        // As no new prompt is sent, the turn goes on with the one recorded by the first process.
        std::string result =
            client.result("session/prompt",
                          R"({"sessionId":")" + session + R"(","_meta":{"zelk":{"continueRecovery":true}}})");
        EXPECT_TRUE(result.contains("end_turn")) << result;
        EXPECT_TRUE(model.requests().back().http.body.contains("do two things"));
        // The model is told that its call was not carried out, so it doesn't take the file for
        // written.
        EXPECT_TRUE(model.requests().back().http.body.contains("so it never ran"));
    }
}

}  // namespace
}  // namespace zelk
