/*
 * Tests the program's ACP server from the editor's side: AcpClient sends the prompts and answers
 * the questions, while a model server in the test plays the model. Most turns follow one pattern:
 * the model's answers are queued first, a call and then a closing text, the prompt is sent, and
 * the test looks at the updates the editor got and at the requests the model got. What a tool
 * returned is seen in the model's last request, as it goes back there. The on_request callback
 * stands for the person, and has to be in place before the prompt that leads to a question.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <regex>

#include "base/json/writer.h"
#include "tests/acp_client.h"
#include "tests/built_program.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk::test {
namespace {

// An editor that does more than to send prompts: it brings MCP servers along, shows what they ask, takes
// commands, and listens to what turns do.
struct AcpSessions : ::testing::Test {
    // The settings have to name the test's model before a server process starts in this home, so
    // it is done before any test body runs.
    AcpSessions() { use_model(zelk.home, model.url("/v1")); }

    static std::string stand_in(std::string_view name, std::string_view more = "") {
        return R"({"name":")" + std::string(name) + R"(","command":")" + built_program("mcp_server") +
               R"(","args":[],"env":[])" + std::string(more) + "}";
    }
    // The capabilities say what this editor can show, such as forms. They belong to initialize,
    // which has to come before the session is opened.
    std::string open(AcpClient& client, const std::string& params, std::string_view capabilities = "{}") {
        (void)client.result(
            "initialize", R"({"protocolVersion":1,"clientCapabilities":)" + std::string(capabilities) + "}");
        const std::string result = client.result("session/new", params);
        return std::string(json::Document::parse(result)->root()["sessionId"].text());
    }
    std::string prompt(AcpClient& client, const std::string& session, std::string_view text) {
        // The text is quoted as JSON, so prompts may contain quotes and line breaks. The session's
        // id is put in as it is.
        return client.result("session/prompt", R"({"sessionId":")" + session +
                                                   R"(","prompt":[{"type":"text","text":)" +
                                                   json::quoted(text) + "}]}");
    }
    static std::string joined(const std::vector<std::string>& names) {
        std::string all;
        // A list of a and b becomes "a b ". Looking for "mcp_test" in it therefore finds any tool
        // whose name contains that, not only one called so.
        for (const std::string& name : names) all += name + " ";
        return all;
    }
    // Both lists must not be empty: it is meant for after a turn whose last request to the model
    // brought the result of a call.
    std::string last_result() { return model.requests().back().results.back(); }

    Program zelk;
    ModelServer model{std::vector<ModelAnswer>{}};
};

TEST_F(AcpSessions, TheEditorsServersRunAndAskThere) {
    AcpClient client(zelk.command({"acp", "--full-access"}));
    // Four servers: one that works, one whose tools aren't loaded at the start, one whose command
    // doesn't exist, and one of a kind that isn't supported. The last two mustn't keep the session
    // from opening.
    const std::string session =
        open(client,
             R"({"mcpServers":[)" + stand_in("test") + "," +
                 stand_in("quiet", R"(,"_meta":{"zelk":{"alwaysLoaded":false}})") +
                 R"(,{"name":"gone","command":"/no/such","args":[],"env":[]})" +
                 R"(,{"name":"old","type":"sse","url":"https://example.com/","headers":[]}]})",
             R"({"elicitation":{"form":{},"url":{}}})");
    // The order of these two waits doesn't matter, as each of them also looks through the updates
    // that have already come.
    client.wait_for("MCP server 'old' is unavailable: HTTP+SSE servers are not supported");
    client.wait_for("MCP server 'gone' is unavailable: its command was not found");
    EXPECT_TRUE(client.text("agent_message_chunk").contains("\n\nMCP server 'gone'"))
        << "a paragraph of its own";
    std::string answer;
    client.on_request = [&](const rpc::Frame& frame) {
        // Not every server tells when its page is done with: the person is asked, too.
        if (frame.method == "session/request_permission")
            return std::string(R"({"outcome":{"outcome":"selected","optionId":"q0"}})");
        EXPECT_TRUE(frame.params["message"].text().starts_with("zelk received a ")) << frame.params.raw();
        EXPECT_FALSE(frame.params["toolCallId"].text().empty());
        // Taken by reference, so each case below decides what the person answers by setting it
        // before its prompt.
        return answer;
    };
    struct Case {
        std::string call, arguments, answer, read;
    };
    // Only what fits the form is accepted: content without a name and an action that doesn't exist
    // both count as a decline, and a cancel stays one though it brings a name. For the page, the
    // empty content isn't passed on. Its expected text has backslashes because the answer stands
    // as a string within the result.
    for (
        const Case& c : std::vector<Case>{
            {"form", "{}", R"({"action":"accept","content":{"name":"Ada"}})", "accept Ada"},
            {"form", "{}", R"({"action":"accept","content":{"other":1}})", "decline"},
            {"form", "{}", R"({"action":"perhaps"})", "decline"},
            {"form", "{}", R"({"action":"cancel","content":{"name":"Ada"}})", "cancel"},
            {"ask",
             R"({"params":{"mode":"url","message":"Pay","url":"https://pay.example/x","elicitationId":"e1"}})",
             R"({"action":"accept","content":{}})", R"({\"action\":\"accept\"})"},
            {"echo", R"({"text":"x"})", "", "x"},  // the next one fails at every other call
            {"link", "{}", R"({"action":"accept"})", "visited"}}) {
        answer = c.answer;
        // A tool is called by its server and its name: for form, the toolbox is told to run
        // mcp_test_form with the arguments {}.
        model.add({.calls = {{"toolbox",
                              R"({"run":"mcp_test_)" + c.call + R"(","arguments":)" + c.arguments + "}"}}});
        // The model is asked a second time, with the result of the call. This closing text ends
        // the turn; without it nothing would be queued for that request.
        model.add({.text = "Done."});
        (void)prompt(client, session, "use it");
        EXPECT_TRUE(last_result().contains(c.read)) << c.answer << " gave " << last_result();
    }
    EXPECT_TRUE(joined(client.updates()).contains(R"("mcp":{"server":"test","tool":"echo"})"));
    const std::string tools = joined(model.requests().back().tools);
    EXPECT_TRUE(tools.contains("mcp_test_echo")) << tools;
    // The model isn't offered the tools of the quiet server directly, though the server was
    // accepted.
    EXPECT_FALSE(tools.contains("mcp_quiet")) << "it is found in the toolbox";

    // The same session with other servers: only those count from now on.
    (void)client.result("session/load",
                        R"({"sessionId":")" + session + R"(","mcpServers":[)" + stand_in("next") + "]}");
    model.add({.calls = {{"toolbox", R"({"run":"mcp_next_echo","arguments":{"text":"hello"}})"}}});
    model.add({.text = "Done."});
    (void)prompt(client, session, "and again");
    EXPECT_TRUE(last_result().contains("hello"));
    // The tools of the first server must be gone from what the model is offered: the new list
    // replaces the old one and isn't added to it.
    EXPECT_FALSE(joined(model.requests().back().tools).contains("mcp_test"));
    EXPECT_EQ(client.leave().value, 0);
}

// What a command calls has a card of its own for the question, which nothing else would end.
TEST_F(AcpSessions, TheCallsOfACommandAreAskedAbout) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    const std::string session = open(client, R"({"mcpServers":[)" + stand_in("test") + "]}");
    std::string_view choice;
    client.on_request = [&](const rpc::Frame& frame) {
        // The command has to be allowed in both rounds. If it were refused along with the call, it
        // would never get as far as asking about the call.
        const bool is_shell = frame.params["toolCall"]["name"].text() == "shell";
        return R"({"outcome":{"outcome":"selected","optionId":")" +
               std::string(is_shell ? "allow_once" : choice) + "\"}}";
    };
    for (const auto& [answer, status, end] :
         {std::tuple("allow_once", "completed", "Allowed. The command's zelk mcp call runs."),
          std::tuple("reject_once", "failed", "Refused. The command's zelk mcp call runs nothing.")}) {
        choice = answer;
        // With its escapes undone, the command calls the program once more, through ZELK_BIN, as
        // mcp call mcp_test_echo with {"text":"six"} in single quotes.
        model.add({.calls = {{"shell", R"({"action":"run","command":"\"$ZELK_BIN\" mcp call mcp_test_echo)"
                                       R"( '{\"text\":\"six\"}'"})"}}});
        model.add({.text = "Done."});
        (void)prompt(client, session, "run it");
        // Status and text are looked for as one piece, so that they have to belong to the same
        // card. Found apart, the status might be that of the shell command.
        EXPECT_TRUE(joined(client.updates())
                        .contains(R"("status":")" + std::string(status) +
                                  R"(","content":[{"type":"content","content":{"type":"text","text":")" +
                                  end))
            << joined(client.updates());
    }
    EXPECT_EQ(client.leave().value, 0);
}

// Its parent allows a subagent's call, and the person answers the server. The editor can tell whose card it
// is.
TEST_F(AcpSessions, TheServersOfASubagentAskThePerson) {
    // Parent and subagent ask the same server, so the answer is chosen by the request instead of
    // being taken from a queue. The check for results has to come first: without it, whoever had
    // just got a result would make the same call again, and the turn would go on and on.
    ModelServer both([](const ModelRequest& request) -> ModelAnswer {
        if (!request.results.empty()) return {.text = "Done."};
        if (!role_of(request).empty()) return {.calls = {{"toolbox", R"({"run":"mcp_test_form"})"}}};
        if (request.prompt != "go") return {.text = "Fine."};
        return {.calls = {{"subagent", R"({"action":"message","agent":"ants","message":"ask them"})"}}};
    });
    // Takes the place of the settings that the fixture wrote, and so has to come before the client
    // starts.
    use_model(zelk.home, both.url("/v1"), R"("session_titles":false,)");
    AcpClient client(zelk.command({"acp", "--full-access"}));
    const std::string session =
        open(client, R"({"mcpServers":[)" + stand_in("test") + "]}", R"({"elicitation":{"form":{}}})");
    std::string call;
    client.on_request = [&](const rpc::Frame& frame) {
        // The id of the card is kept from the question and looked at after the turn. Its beginning
        // names the subagent, which is how the editor can tell whose call it is.
        call = frame.params["toolCallId"].text();
        return R"({"action":"accept","content":{"name":"Ada"}})";
    };
    (void)prompt(client, session, "go");
    EXPECT_TRUE(call.starts_with("subagent:ants:")) << call;
    // All requests are searched because the form's result goes back to the subagent's model. The
    // parent's request comes later, so it isn't the last one.
    EXPECT_TRUE(std::ranges::any_of(both.requests(), [](const ModelRequest& request) {
        return !request.results.empty() && request.results.back().contains("accept Ada");
    }));
    EXPECT_EQ(client.leave().value, 0);
}

TEST_F(AcpSessions, TheEditorHearsWhatItsServersLack) {
    // A server from the project's own file, unlike those the editor brings, waits for the person's
    // approval before it is used.
    zelk.home.write(".mcp.json", R"({"mcpServers":{"ours":{"command":"/bin/cat"}}})");
    // With 300 bytes for the schemas of the chosen tools, those of the test server don't all fit,
    // which is what the editor is to be told.
    AcpClient client(
        zelk.command({"--context-limit", "mcp_selected_schema_bytes=300", "acp", "--full-access"}));
    const std::string session = open(client, R"({"mcpServers":[)" + stand_in("test") + "]}");
    client.wait_for("ours is waiting for approval: /mcp approve ours.");
    model.add({.calls = {{"mcp_test_echo", R"({"text":"hello"})"}}});  // it is running then
    // Two turns, three answers: the first turn takes the call queued above and the first closing
    // text, the second turn only a text. The last request is then one made after the server was in
    // use.
    for (int i = 0; i < 2; ++i) {
        model.add({.text = "Done."});
        (void)prompt(client, session, "use it");
    }
    EXPECT_TRUE(client.text("agent_message_chunk")
                    .contains("MCP tools that load at start didn't fit the mcp_selected_schema_bytes limit"));
    EXPECT_FALSE(joined(model.requests().back().tools).contains("mcp_test_never"));
    EXPECT_EQ(client.leave().value, 0);
}

TEST_F(AcpSessions, CommandsAreAnsweredWithoutAModel) {
    std::filesystem::create_directory(zelk.home / "more");
    AcpClient client(zelk.command({"--add-dir", "more", "acp"}));
    const std::string session = open(client, R"({"mcpServers":[]})");
    // The list of commands comes as an update of its own and not in the answer to session/new, so
    // it is waited for.
    client.wait_for(
        R"({"name":"mcp","description":"Manage MCP servers and their logins","input":{"hint":"[list|)");
    // The beginning of the parameters for both changes. It ends in a comma, so the rest is simply
    // put behind it.
    const std::string ours = R"({"sessionId":")" + session + R"(",)";
    (void)client.result("session/set_config_option", ours + R"("configId":"model","value":"local/other"})");
    (void)client.result("session/set_mode", ours + R"("modeId":"ask"})");
    struct Case {
        std::string typed, shown;
    };
    // The cases share one session and run in this order, as some build on others: the name that
    // /rename keeps is the one given just before, and the directory has to be listed before it is
    // removed. After /mcp add, the list is still empty: an address with a space in it was not
    // taken.
    for (const Case& c : std::vector<Case>{
             {"/help", "compact  Summarize context into a fresh window\nrename  "},
             {" /status ", "[status] session=" + session + "\n"},
             {"/status", "[status] model=other\n"},  // the session's, not the settings'
             {"/model", "Model: other\n\nChoices\nlocal\n* local/other  other\n"},
             {"/permissions", "Session Mode: Ask\n"},
             {"/permissions now", "Change it from the picker under the message box."},
             {"/mcp add docs --no-login 'https://example.com/a b'", "mcp"},
             {"/mcp", "No MCP servers configured. Add one with: /mcp add NAME URL"},
             {"/settings set fast_mode true", "fast_mode"},
             {"/settings get 'fast_mode", "A quote in the command is not closed."},
             {"/workspace", "/more"},
             {"/workspace remove 'more'", "additional directories: (none)"},
             {"/skills", "No skills are installed."},
             {"/rename The right name", "Renamed to \"The right name\"."},
             {"/rename", "Kept \"The right name\": nothing to name yet: send a message first."}}) {
        // Without this, the text of an earlier command could satisfy the check of a later one.
        client.forget_updates();
        EXPECT_EQ(prompt(client, session, c.typed), R"({"stopReason":"end_turn"})") << c.typed;
        // What comes slowly is shown in pieces.
        const std::string text =
            std::regex_replace(client.text("agent_message_chunk"), std::regex("\n```\n\n```"), "");
        // By now the places where a code block was closed and opened again between two pieces are
        // taken out, so a text that runs across them is found, too.
        EXPECT_TRUE(text.contains(c.shown)) << c.typed << ": " << text;
    }
    // None of the commands above may have reached the model, not even those that were answered
    // with a complaint.
    EXPECT_TRUE(model.requests().empty());
    // The \n is an escape within the JSON, so the title has a real line break. This mistake comes
    // back as an error of the request, while the others above were told as text in a turn that
    // ended normally.
    EXPECT_EQ(client.error("session/prompt", R"({"sessionId":")" + session +
                                                 R"(","prompt":[{"type":"text","text":"/rename a\nb"}]})"),
              "-32602 Title must be one line");
    model.add({.text = "A path."});
    (void)prompt(client, session, "/etc/hosts is what?");
    // A slash at the beginning isn't enough to make a command: what names none goes to the model
    // as an ordinary prompt, here the first one of the session.
    EXPECT_EQ(model.requests().size(), 1u);
    EXPECT_EQ(client.leave().value, 0);
}

TEST_F(AcpSessions, WhoAskedHearsWhatATurnDoes) {
    AcpClient client(zelk.command({"acp", "--ask"}));
    std::vector<std::string> types;
    std::string all;
    client.on_notification = [&](const rpc::Frame& frame) {
        // Other notifications are left out, so the list below holds the hooks alone and can be
        // compared as a whole.
        if (frame.method != "libzelk/hook") return;
        types.emplace_back(frame.params["type"].text());
        all += std::string(frame.params.raw()) + "\n";
    };
    client.on_request = [](const rpc::Frame&) {
        return R"({"outcome":{"outcome":"selected","optionId":"allow_once"}})";
    };
    // The editor asks for the hooks when it opens the session, and with captureContent also for
    // what was said.
    const std::string session = open(client, R"({"mcpServers":[],"hooks":{"captureContent":true}})");
    model.add({.calls = {{"write_file", R"({"path":"new.txt","content":"hello"})"}}});
    model.add({.text = "Written."});
    (void)prompt(client, session, "write a file");
    // The whole order counts, and one event too many fails as well. The turn has two steps: in the
    // first, the model calls write_file, which waits for the person's permission before the tool
    // starts; in the second, it has the result and only answers.
    EXPECT_EQ(types, (std::vector<std::string>{"turn.start",       "step.start",         "model.start",
                                               "model.admitted",   "model.output_start", "model.end",
                                               "permission.start", "wait.start",         "wait.end",
                                               "permission.end",   "tool.start",         "tool.end",
                                               "tool.result",      "step.end",           "step.start",
                                               "model.start",      "model.admitted",     "model.output_start",
                                               "model.end",        "step.end",           "turn.end"}))
        << all;
    // The prompt itself is in the event because the session asked for the content to be captured.
    EXPECT_TRUE(all.contains(R"("type":"turn.start","data":{"resumed":false,"input":"write a file"})"))
        << all;
    EXPECT_TRUE(all.contains(R"("contentCaptured":true)"));
    EXPECT_EQ(client.leave().value, 0);
}

}  // namespace
}  // namespace zelk::test
