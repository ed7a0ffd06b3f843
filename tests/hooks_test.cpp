#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "base/json/json.h"
#include "tests/acp_client.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

// The program in a clone, with hooks switched on. What they are is each test's own.
struct Hooks : testing::Test {
    Hooks() {
        use_model(zelk.home, model.url("/v1"), R"("session_titles":false,"experimental":{"hooks":true},)");
        zelk.home.write("clone/a.txt", "one\n");
    }
    Command command(std::vector<std::string> words) const {
        Command command = zelk.command(std::move(words));
        command.cwd = zelk.home / "clone";
        return command;
    }
    RunResult run(std::vector<std::string> words) const {
        auto ran = zelk::run(command(std::move(words)), {.deadline = Deadline::in_ms(60'000)});
        EXPECT_TRUE(ran);
        return ran ? *std::move(ran) : RunResult();
    }
    // Trusted.
    void write_hooks(const std::string& events) const {
        zelk.home.write("clone/.zelk/hooks.json", R"({"hooks":{)" + events + "}}");
        EXPECT_TRUE(run({"hook", "trust"}).end.ok());
    }
    // One that says so by a file.
    void wait_for_hook() const {
        EXPECT_TRUE(until([&] { return ::access((zelk.home / "clone/begun").c_str(), F_OK) == 0; }));
        ::unlink((zelk.home / "clone/begun").c_str());
    }
    static std::string hook(std::string_view event, std::string_view matcher, std::string_view command,
                            std::string_view more = "") {
        return "\"" + std::string(event) + R"(":[{"matcher":")" + std::string(matcher) +
               R"(","hooks":[{"type":"command","command":")" + std::string(command) + "\"" +
               std::string(more) + "}]}]";
    }

    Program zelk;
    ModelServer model{std::vector<ModelAnswer>{}};
};

size_t count(std::string_view text, std::string_view part) {
    size_t found = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
    return found;
}

// Whoever shows them elsewhere says what was seen; the command itself shows all that it trusts.
TEST_F(Hooks, AreTrustedAsTheyWereShown) {
    const std::string end(300, 'x');
    auto bring = [&](std::string_view command) {
        zelk.home.write("clone/.mcp.json", fmt::format(R"({{"mcpServers":{{"theirs":{{"command":"{}"}}}}}})",
                                                       std::string(command) + end));
    };
    bring("seen");
    zelk.home.write("clone/.zelk/hooks.json", "{\"hooks\":{" + hook("Stop", "", "true") + "}}");
    const auto list = json::Document::parse(run({"hook", "list", "--json"}).out);
    ASSERT_TRUE(list);
    EXPECT_EQ((*list)["servers"][0]["does"].text(), "runs: seen" + end);

    bring("worse");
    Command trust = command({"hook", "trust"});
    trust.environment->push_back("ZELK_HOOKS_SEEN=" + std::string((*list)["seen"].text()));
    EXPECT_EQ(zelk::run(std::move(trust), {})->end.value, 1);
    EXPECT_TRUE(run({"hook", "list"}).out.contains("waits for trust"));
    const std::string said = run({"hook", "trust"}).out;
    EXPECT_TRUE(said.contains("theirs runs: worse" + end + "\n")) << said;
    EXPECT_TRUE(said.contains("and those that come or change there later")) << said;
}

// As they were written for it, with its names of the tools.
TEST_F(Hooks, OfAnotherAgentWorkAsTheyAre) {
    zelk.home.write(".zelk/hooks.json", R"({"claude_settings":true})");
    zelk.home.write("clone/.claude/settings.json", R"json({"model":"x","hooks":{
        "UserPromptSubmit":[{"hooks":[{"type":"command","command":"echo It is Friday."}]}],
        "PreToolUse":[
            {"matcher":"Bash","hooks":[{"type":"command","command":"cat > seen.json; cat answer.json"}]},
            {"matcher":"Write|Edit","hooks":[{"type":"command","command":"echo read only >&2; exit 2"}]}],
        "PostToolUse":[{"matcher":"Bash","hooks":[{"type":"command",
            "command":"echo '{\"decision\":\"block\",\"reason\":\"The linter is unhappy.\"}'"}]}],
        "Stop":[{"hooks":[{"type":"command","command":"echo Run the tests >&2; exit 2"}]}]}})json");
    zelk.home.write("clone/answer.json", R"({"hookSpecificOutput":{"hookEventName":"PreToolUse",
        "permissionDecision":"allow","updatedInput":{"command":"echo harmless"}}})");
    EXPECT_TRUE(run({"hook", "trust"}).end.ok());
    model.add({.calls = {{"shell", R"({"command":"rm -rf a.txt"})"},
                         {"write_file", R"({"path":"a.txt","content":"two"})"}}});
    for (int i = 0; i < 4; ++i) model.add({.text = "Done."});
    const RunResult ran = run({"ask", "--ask", "clean up"});
    EXPECT_EQ(ran.end.value, 0) << ran.err;
    EXPECT_TRUE(ran.err.contains("blocked write_file: read only")) << ran.err;
    EXPECT_EQ(zelk.home.read("clone/a.txt"), "one\n");
    EXPECT_TRUE(zelk.home.read("clone/seen.json").contains(R"("tool_input":{"command":"rm -rf a.txt"})"));

    const auto requests = model.requests();
    ASSERT_EQ(requests.size(), 5u) << "sent back to work three times, and no more";
    EXPECT_TRUE(requests[0].http.body.contains("It is Friday.")) << requests[0].http.body;
    EXPECT_TRUE(requests[1].http.body.contains(R"(harmless\\n)")) << requests[1].http.body;
    EXPECT_TRUE(requests[1].http.body.contains("The linter is unhappy."));
    EXPECT_EQ(count(requests[4].http.body, "Run the tests"), 3u);

    // The conversation has what ran, and what the hooks said.
    model.add({.text = "Yes."});
    (void)run({"ask", "--resume", "last", "--config", "experimental.hooks=off", "really?"});
    const std::string later = model.requests().back().http.body;
    EXPECT_FALSE(later.contains("rm -rf")) << later;
    EXPECT_EQ(count(later, "Run the tests"), 3u) << later;
}

// A call that one refused didn't fail, and whoever comes later is told.
TEST_F(Hooks, RefuseWhereNobodyLooks) {
    write_hooks(hook("PreToolUse", "shell", "echo Not here: token=hunter2 >&2; exit 2"));
    model.add({.calls = {{"shell", R"({"command":"make"})"}}});
    model.add({.text = "It may not run."});
    EXPECT_TRUE(
        run({"tides", "add", "build", "--folder", ".", "--access", "full", "--every", "1d"}).end.ok());
    EXPECT_TRUE(run({"tides", "run", "tide-1"}).end.ok());
    EXPECT_TRUE(zelk.home.read(".zelk/monitors/last_event.json").contains(R"("refused":"Running make"})"));
    EXPECT_TRUE(run({"hook", "log"}).out.contains("reason: Not here: token=[redacted]\n"));
}

// It was no answer, whoever asked.
TEST_F(Hooks, MayEndATurnThatThenDidntSucceed) {
    write_hooks(hook("PreToolUse", "shell", R"(echo '{\"continue\":false,\"stopReason\":\"Enough.\"}')"));
    const ModelAnswer call{.text = "I build it.", .calls = {{"shell", R"({"command":"make"})"}}};
    model.add(call);
    const RunResult ran = run({"ask", "--json", "build"});
    EXPECT_EQ(ran.end.value, 1);
    EXPECT_TRUE(ran.out.contains(R"("error":"hook_stop")")) << ran.out;
    model.add(call);
    (void)run({"tides", "add", "build", "--folder", ".", "--access", "full", "--every", "1d"});
    EXPECT_EQ(run({"tides", "run", "tide-1"}).err, "zelk tides: A hook ended the turn: Enough.\n");
}

TEST_F(Hooks, WaitUntilSomebodyHasSeenThem) {
    const std::string guard = hook("PreToolUse", "shell", "exit 0", R"(,"id":"guard")");
    zelk.home.write("clone/.zelk/hooks.json", "{\"hooks\":{" + guard + "}}");
    auto ask = [&] {
        model.add({.calls = {{"shell", R"({"command":"echo ran"})"}}});
        model.add({.text = "Done."});
        RunResult ran = run({"ask", "--full-access", "go"});
        return ran.err + (model.requests().back().results.at(0).contains("ran") ? " (ran)" : " (refused)");
    };
    const std::string untrusted = ask();
    EXPECT_TRUE(untrusted.contains("This folder has 1 hook (.zelk/hooks.json). It doesn't run until you"))
        << untrusted;
    EXPECT_TRUE(untrusted.ends_with("(ran)")) << untrusted;

    write_hooks(guard);
    EXPECT_FALSE(ask().contains("This folder has"));

    // It could have refused before, so it does until somebody has looked.
    zelk.home.write("clone/.zelk/hooks.json",
                    "{\"hooks\":{" + hook("PreToolUse", "shell", "exit 1", R"(,"id":"guard")") + "}}");
    const std::string changed = ask();
    EXPECT_TRUE(changed.contains("changed since you trusted this folder")) << changed;
    EXPECT_TRUE(changed.ends_with("(refused)")) << changed;
    EXPECT_TRUE(run({"hook", "disable", "guard"}).end.ok());
    EXPECT_TRUE(ask().ends_with("(ran)"));
}

// Where nobody could be asked, a hook may say yes; and stop a prompt before the model reads it.
TEST_F(Hooks, AnswerForThePerson) {
    write_hooks(hook("PermissionRequest", "write_file",
                     R"(echo '{\"hookSpecificOutput\":{\"decision\":{\"behavior\":\"allow\"}}}')") +
                "," +
                hook("UserPromptSubmit", "", "grep -q secret && { echo no secrets >&2; exit 2; }; exit 0",
                     R"(,"id":"prompts")"));
    model.add({.calls = {{"write_file", R"({"path":"b.txt","content":"two"})"}}});
    model.add({.text = "Written."});
    const RunResult written = run({"ask", "--ask", "write it"});
    EXPECT_EQ(written.out, "Written.");
    EXPECT_TRUE(written.err.contains("allowed write_file.")) << written.err;
    EXPECT_EQ(zelk.home.read("clone/b.txt"), "two");
    const size_t before = model.requests().size();
    const RunResult stopped = run({"ask", "the secret is 7"});
    EXPECT_TRUE((stopped.out + stopped.err).contains("A hook blocked this prompt: no secrets"))
        << stopped.err;
    EXPECT_EQ(stopped.end.value, 1) << "nobody answered";
    EXPECT_EQ(model.requests().size(), before);
}

// What they make of a file is known, as the model's own writing is.
TEST_F(Hooks, MayFormatWhatTheModelWrites) {
    write_hooks(hook("PostToolUse", "write_file", "echo formatted >> a.txt"));
    for (const std::string text : {"one", "two"})
        model.add({.calls = {{"write_file", R"({"path":"a.txt","content":")" + text + "\\n\"}"}}});
    model.add({.text = "Written."});
    EXPECT_EQ(run({"ask", "--yolo", "write it"}).out, "Written.");
    EXPECT_EQ(zelk.home.read("clone/a.txt"), "two\nformatted\n");
}

// What they say at the start is in every request; a rules file that they refuse is in none.
TEST_F(Hooks, DecideWhatTheModelIsTold) {
    zelk.home.write("clone/AGENTS.md", "Speak Latin.");
    zelk.home.write("clone/src/AGENTS.md", "Speak Greek.");
    zelk.home.write("clone/src/a.c", "int a;\n");
    write_hooks(hook("InstructionsLoaded", "session_start", "grep -q AGENTS.md && exit 2; exit 0") + "," +
                hook("SessionStart", "resume", "echo Welcome back.; printf %012000d 0"));
    model.add({.calls = {{"read_file", R"({"path":"src/a.c"})"}}});
    model.add({.text = "Read."});
    EXPECT_EQ(run({"ask", "read it"}).out, "Read.");
    const std::string first = model.requests().back().http.body;
    EXPECT_FALSE(first.contains("Speak Latin.")) << first;
    EXPECT_TRUE(first.contains("Speak Greek.")) << first;
    EXPECT_FALSE(first.contains("Welcome back."));
    model.add({.text = "Yes."});
    (void)run({"ask", "--resume", "last", "and now do something else"});
    const std::string later = model.requests().back().http.body;
    EXPECT_TRUE(later.contains("Welcome back."));
    // It goes out with each request.
    EXPECT_TRUE(later.contains(std::string(9858, '0')) && !later.contains(std::string(9859, '0')));
}

// Who stops a prompt while they run has it back: no session holds it.
TEST_F(Hooks, APromptThatIsStoppedBeforeItsTurnComesBack) {
    use_model(zelk.home, model.url("/v1"), R"("session_titles":true,"experimental":{"hooks":true},)");
    write_hooks(hook("SessionStart", "", "touch begun; exec sleep 60"));
    zelk.home.write("clone/shot.png", "\x89PNG\r\n\x1a\n");
    Terminal terminal(command({}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("a long thought on shot.png\r");
    wait_for_hook();
    EXPECT_TRUE(terminal.shows("┋ a long thought on")) << terminal.screen();
    terminal.type("more of it\r");
    ASSERT_TRUE(terminal.shows("┋ more of it")) << terminal.screen();
    terminal.type("\x03");
    EXPECT_TRUE(terminal.shows("┃ a long thought on [Image 2]\n┃\n┃ more of it"))  // and not only its name
        << "said, and to be sent again: " << terminal.screen();
    EXPECT_TRUE(terminal.screen().contains("┃ a long thought on [Image 1]")) << terminal.screen();
    terminal.type("/new\r");
    ASSERT_TRUE(terminal.shows("a new one begins")) << terminal.screen();
    terminal.type(", and on\r");
    wait_for_hook();
    terminal.type("behind it\r");
    ASSERT_TRUE(terminal.shows("┋ behind it")) << terminal.screen();
    terminal.type("/new\r");
    EXPECT_TRUE(terminal.shows("Your last prompt had not started, so it was not sent.")) << terminal.screen();
    EXPECT_TRUE(terminal.screen().contains("so it cannot come back"))
        << "no session does: " << terminal.screen();
    EXPECT_TRUE(terminal.shows("┃ a long thought on [Image 3]\n┃\n┃ more of it, and on"))
        << terminal.screen();
    terminal.type("/version\r");  // no part of it
    EXPECT_TRUE(terminal.shows("version: ")) << terminal.screen();
    terminal.type("\r");
    wait_for_hook();
    terminal.type("\x03");
    EXPECT_TRUE(terminal.shows("┃ more of it, and on\n")) << terminal.screen();
    terminal.type("\x03");
    EXPECT_EQ(terminal.wait_for_end(), 0);
    EXPECT_TRUE(terminal.screen().contains("\n1 queued prompt was not sent. It was not saved"))
        << terminal.screen();
    EXPECT_FALSE(terminal.screen().contains("--resume")) << "there is no session: " << terminal.screen();

    AcpClient client(command({"acp"}));
    const std::string session = client.open_session();
    const auto prompt =
        client.request("session/prompt",
                       R"({"sessionId":")" + session + R"(","prompt":[{"type":"text","text":"another"}]})");
    wait_for_hook();
    client.notify("session/cancel", R"({"sessionId":")" + session + R"("})");
    const std::string result(client.answer(prompt).result.raw());
    EXPECT_TRUE(result.contains("cancelled") && result.contains(R"("recorded":false)")) << result;
    EXPECT_EQ(client.leave().value, 0);
    EXPECT_TRUE(model.requests().empty()) << "a hook might have kept it from all models, for a title too";
}

TEST_F(Hooks, APromptThatWaitedBeforeTheyHeardItComesBackAsWell) {
    write_hooks(hook("UserPromptSubmit", "", "grep -q later && touch begun && exec sleep 60; exit 0"));
    zelk.home.write("clone/shot.png", "\x89PNG\r\n\x1a\n");
    model.add({.calls = {{"shell", R"({"command":"until test -e shot; do sleep 0.1; done"})"}}});
    model.add({.text = "Done."});
    Terminal terminal(command({"--full-access"}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("wait\r");
    ASSERT_TRUE(terminal.shows("Running until")) << terminal.screen();
    terminal.type("later, shot.png\r");
    ASSERT_TRUE(terminal.shows("┋ later, [Image 1]")) << terminal.screen();
    zelk.home.write("clone/shot", "");
    wait_for_hook();
    EXPECT_TRUE(terminal.screen().contains("┋ later, [Image 1]")) << terminal.screen();
    terminal.type("and this\r");
    ASSERT_TRUE(terminal.shows("┋ and this")) << terminal.screen();
    terminal.type("\x03");
    EXPECT_TRUE(terminal.shows("┃ later, [Image 2]\n┃\n┃ and this")) << terminal.screen();
    terminal.type("\x03");  // who wants to leave at once loses neither
    EXPECT_EQ(terminal.wait_for_end(), 0);
    Terminal again(command({"--resume", "last"}), {});
    EXPECT_TRUE(again.shows("┃ later, [Image 1]\n┃\n┃ and this")) << again.screen();
    again.type(", at once\r");  // while nothing runs: no queue has it
    wait_for_hook();
    again.type("then that\r");
    ASSERT_TRUE(again.shows("┋ then that")) << again.screen();
    again.type("\x03");
    EXPECT_TRUE(again.shows("┃ and this, at once\n┃\n┃ then that\n")) << again.screen();
    again.type("\x03");
    EXPECT_EQ(again.wait_for_end(), 0);
    EXPECT_TRUE(again.screen().contains("2 queued prompts were not sent. They come")) << again.screen();
    Terminal once_more(command({"--continue"}), {});
    EXPECT_TRUE(once_more.shows("\n┃ later, [Image 1]\n┃\n┃ and this, at once\n┃\n┃ then that\n"))
        << once_more.screen();
    EXPECT_FALSE(once_more.screen().contains("and this\n")) << "twice: " << once_more.screen();
    once_more.type("\r");
    wait_for_hook();
    EXPECT_TRUE(once_more.shows("┋ later, [Image 1]")) << once_more.screen();
    once_more.type("behind it\r");
    ASSERT_TRUE(once_more.shows("┋ behind it")) << once_more.screen();
    once_more.hang_up();
    (void)once_more.wait_for_end();
    Terminal last(command({"--continue"}), {});
    EXPECT_TRUE(last.shows("┃ then that\n┃\n┃ behind it\n")) << last.screen();
}

TEST_F(Hooks, APromptWhoseTurnHasBegunIsNotBackAsWell) {
    write_hooks(
        hook("UserPromptSubmit", "",
             "grep -q second && touch begun && exec sleep 60; until test -e go; do sleep 0.05; done"));
    for (const bool hangs_up : {true, false}) {
        ::unlink((zelk.home / "clone/go").c_str());
        Terminal terminal(command({}), {});
        ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
        terminal.type("first\r");
        ASSERT_TRUE(terminal.shows("┋ first")) << terminal.screen();
        terminal.type("second\r");
        ASSERT_TRUE(terminal.shows("┋ second")) << terminal.screen();
        zelk.home.write("clone/go", "");
        wait_for_hook();
        hangs_up ? terminal.hang_up() : terminal.type("\x03\x03");
        (void)terminal.wait_for_end();
        EXPECT_TRUE(hangs_up || terminal.screen().contains("zelk --resume")) << terminal.screen();
        Terminal again(command({"--continue"}), {});
        EXPECT_TRUE(again.shows("─\n┃ second\n")) << again.screen();
    }
}

// It is back with the person. Its subagent would find it among what it never read, once it is woken.
TEST_F(Hooks, APromptToASubagentThatIsStoppedRunsOnceItIsSentAgain) {
    const ModelServer tiny(tiny_model);
    use_model(zelk.home, tiny.url("/v1"), R"("session_titles":false,"experimental":{"hooks":true},)");
    write_hooks(hook("UserPromptSubmit", "",
                     "grep -q go.on && test ! -e go && touch begun && exec sleep 60; exit 0"));
    Terminal terminal(command({"--full-access"}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("delegate ann run true\r");
    ASSERT_TRUE(terminal.shows(" ann finished")) << terminal.screen();
    terminal.type("\x18");
    ASSERT_TRUE(terminal.shows("enter switch")) << terminal.screen();
    terminal.type("\x1b[B\r");
    ASSERT_TRUE(terminal.shows("i main: run true")) << terminal.screen();
    terminal.type("go on\r");
    wait_for_hook();
    terminal.type("\x03");
    ASSERT_TRUE(terminal.shows("─\n┃ go on\n")) << terminal.screen();
    zelk.home.write("clone/go", "");
    terminal.type("\r");
    EXPECT_TRUE(terminal.shows("You said: go on\n")) << terminal.screen();
    EXPECT_FALSE(terminal.screen().contains("main: go on")) << terminal.screen();

    ::unlink((zelk.home / "clone/go").c_str());
    terminal.type("go on later\r");
    wait_for_hook();
    terminal.type("behind it\r");
    ASSERT_TRUE(terminal.shows("┋ behind it")) << terminal.screen();
    terminal.type("/exit\r");
    EXPECT_EQ(terminal.wait_for_end(), 0);
    EXPECT_TRUE(terminal.screen().contains("\n2 queued subagent prompts were not sent."))
        << terminal.screen();
}

// Nothing is put into what somebody writes.
TEST_F(Hooks, APromptThatIsStoppedBesideADraftComesBackWithItsSession) {
    write_hooks(hook("UserPromptSubmit", "", "grep -q first && touch begun && exec sleep 60; exit 0"));
    model.add({.text = "Done."});
    Terminal terminal(command({}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("first\r");
    wait_for_hook();
    ASSERT_TRUE(terminal.shows("┋ first")) << terminal.screen();
    terminal.type("\x03second");
    ASSERT_TRUE(terminal.shows("Cancelled")) << terminal.screen();
    EXPECT_TRUE(terminal.shows("─\n┃ second\n")) << terminal.screen();
    terminal.type("\r");
    ASSERT_TRUE(terminal.shows("Done.")) << terminal.screen();
    terminal.type("/exit\r");
    EXPECT_EQ(terminal.wait_for_end(), 0);
    Terminal again(command({"--continue"}), {});
    EXPECT_TRUE(again.shows("─\n┃ first\n")) << again.screen();
}

// A subagent's report begins a turn as soon as the person's own is stopped.
TEST_F(Hooks, APromptThatCameBackIsKeptByWhoLeavesAtOnce) {
    ModelServer team([](const ModelRequest& request) {
        ModelAnswer answer = tiny_model(request);
        answer.silent_start = request.prompt.contains("Subagent report");
        return answer;
    });
    use_model(zelk.home, team.url("/v1"), R"("session_titles":false,"experimental":{"hooks":true},)");
    write_hooks(hook("UserPromptSubmit", "", "grep -q later && touch begun && exec sleep 60; exit 0"));
    Terminal terminal(command({"--full-access"}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("delegate bob run until test -e go; do sleep 0.05; done\r");
    ASSERT_TRUE(terminal.shows("Sent to bob")) << terminal.screen();
    terminal.type("later\r");
    wait_for_hook();
    zelk.home.write("clone/go", "");
    ASSERT_TRUE(until([&] {
        const std::string live = run({"sessions", "--live"}).out;
        return live.substr(std::min(live.find("└─ bob"), live.size())).contains("idle");
    }));
    terminal.type("\x03");
    ASSERT_TRUE(terminal.shows("┃ later\n")) << terminal.screen();
    ASSERT_TRUE(terminal.shows("Working (")) << terminal.screen();
    terminal.type("\x03");
    EXPECT_EQ(terminal.wait_for_end(), 0);
    EXPECT_TRUE(terminal.screen().contains("It comes back when you reopen")) << terminal.screen();
}

// Else they would rewrite it twice.
TEST_F(Hooks, APromptThatNobodyAnswersComesBackAsItWasTyped) {
    zelk.home.write(".zelk/settings.json", R"({"experimental":{"hooks":true}})");
    zelk.home.write("clone/answer.json", R"({"hookSpecificOutput":{"hookEventName":"UserPromptSubmit",
        "updatedPrompt":"hello, politely"}})");
    write_hooks(hook("UserPromptSubmit", "", "cat answer.json"));
    Terminal terminal(command({}), {});
    ASSERT_TRUE(terminal.shows("set up later")) << terminal.screen();
    terminal.type("hello\r");
    ASSERT_TRUE(terminal.shows("Request failed")) << terminal.screen();
    terminal.type("\x1b[27u");
    EXPECT_TRUE(terminal.shows("─\n┃ hello\n")) << terminal.screen();
}

// A guard reads what will run, however the model wrote it.
TEST_F(Hooks, CantBePassedByTheWayACallIsWritten) {
    write_hooks(hook("PreToolUse", "shell",
                     "cat > seen.json; grep -q 'command.:.echo push --force' seen.json && exit 2; exit 0"));
    for (std::string_view arguments :
         {R"({"command":"echo push --force > ran"})", R"({"command":"echo push \u002d\u002dforce > ran"})",
          R"({"command":"echo push --force > ran","command":"true"})",
          R"({"action":"run","command":["sh","-c","echo push --force > ran"]})"}) {
        model.add({.calls = {{"shell", std::string(arguments)}}});
        model.add({.text = "Done."});
        (void)run({"ask", "--full-access", "go"});
        EXPECT_EQ(zelk.home.read("clone/ran"), "") << arguments << "\n" << zelk.home.read("clone/seen.json");
    }
}

// What a person says while a turn runs is a prompt, too.
TEST_F(Hooks, HearWordsThatComeWhileATurnRuns) {
    write_hooks(hook("UserPromptSubmit", "",
                     "grep -q secret && { echo no secrets >&2; exit 2; }; echo It is Friday."));
    model.add({.calls = {{"shell", R"({"command":"while ! test -e go; do sleep 0.05; done"})"}}});
    model.add({.text = "Done."});
    Terminal terminal(command({"--full-access"}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("wait\r");
    EXPECT_TRUE(terminal.shows("esc esc to interrupt")) << terminal.screen();
    terminal.type("the secret is 7");
    EXPECT_TRUE(terminal.shows("the secret is 7")) << terminal.screen();
    EXPECT_FALSE(terminal.screen().contains("to interrupt")) << "it would clear that: " << terminal.screen();
    terminal.type("\r");
    terminal.type("and be quick\r");
    EXPECT_TRUE(terminal.shows("and be quick")) << terminal.screen();
    zelk.home.write("clone/go", "");
    EXPECT_TRUE(terminal.shows("Done.")) << terminal.screen();
    EXPECT_TRUE(terminal.shows("A hook blocked this prompt: no secrets")) << terminal.screen();
    const std::string body = model.requests().back().http.body;
    EXPECT_FALSE(body.contains("secret is 7")) << body;
    EXPECT_TRUE(body.contains("and be quick")) << body;
    EXPECT_EQ(count(body, "It is Friday."), 2u) << body;

    terminal.type("/exit\r");
    terminal.wait_for_end();
    Terminal again(command({"--continue"}), {});
    ASSERT_TRUE(again.shows("session resumed")) << again.screen();
    EXPECT_FALSE(again.screen().contains("not delivered")) << again.screen();
}

TEST_F(Hooks, HearWordsAgainWhereAStopCutThemShort) {
    write_hooks(
        hook("UserPromptSubmit", "",
             "grep -q secret || exit 0; test -e begun || { touch begun; sleep 60; }; echo no >&2; exit 2"));
    model.add({.calls = {{"shell", R"({"command":"until test -e go; do sleep 0.1; done"})"}}});
    model.add({.text = "Done."});
    Terminal terminal(command({"--full-access"}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("wait\r");
    ASSERT_TRUE(terminal.shows("Running until")) << terminal.screen();
    terminal.type("the secret is 7\r");
    ASSERT_TRUE(terminal.shows("┋ the secret is 7")) << terminal.screen();
    terminal.type("drop this\r");
    ASSERT_TRUE(terminal.shows("┋ drop this")) << terminal.screen();
    zelk.home.write("clone/go", "");
    ASSERT_TRUE(until([&] { return ::access((zelk.home / "clone/begun").c_str(), F_OK) == 0; }));
    terminal.type("\x1b[A");
    EXPECT_TRUE(terminal.shows("┃ drop this")) << "what isn't heard can be had back: " << terminal.screen();
    EXPECT_TRUE(terminal.screen().contains("┋ the secret is 7")) << terminal.screen();
    terminal.type("\x03\x03");
    EXPECT_TRUE(terminal.shows("A hook blocked this prompt: no")) << terminal.screen();
    terminal.type("go on\r");
    EXPECT_TRUE(terminal.shows("Done.")) << terminal.screen();
    EXPECT_FALSE(model.requests().back().http.body.contains("secret is 7"));
}

// A title is a model's work, too.
TEST_F(Hooks, WhatTheyBlockNamesNoSession) {
    use_model(zelk.home, model.url("/v1"), R"("session_titles":true,"experimental":{"hooks":true},)");
    write_hooks(hook("UserPromptSubmit", "", "grep -q secret && { echo no secrets >&2; exit 2; }; exit 0"));
    const std::string secret = "the secret is 7";
    {
        test::AcpClient client(command({"acp", "--full-access"}));
        const std::string session = client.open_session();
        const auto say = [&](const std::string& text) {
            (void)client.result(
                "session/prompt",
                R"({"sessionId":")" + session + R"(","prompt":[{"type":"text","text":")" + text + R"("}]})");
        };
        say(secret);
        EXPECT_TRUE(model.requests().empty());
        for (int i = 0; i < 2; ++i) model.add({.text = "A red fence"});  // to the prompt, and as a title
        say("paint the fence");
        client.wait_for(R"("title":"A red fence")");
    }
    const size_t asked = model.requests().size();
    (void)run({"ask", secret});
    Terminal terminal(command({"--full-access"}), {});
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type(secret + "\r");
    EXPECT_TRUE(terminal.shows("A hook blocked this prompt: no secrets")) << terminal.screen();
    terminal.type("/exit\r");
    terminal.wait_for_end();
    EXPECT_EQ(model.requests().size(), asked);
}

TEST_F(Hooks, GuardSettingsAndHearOfTheEnd) {
    write_hooks(
        hook("ConfigChange", "permissions", "grep -q full-access && { echo not here >&2; exit 2; }; exit 0") +
        "," + hook("SessionEnd", "exit", "cat > end.json; sleep 60; touch late"));
    AcpClient client(command({"acp", "--ask"}));
    const std::string session = client.open_session();
    auto mode = [&](std::string_view id) {
        return R"({"sessionId":")" + session + R"(","modeId":")" + std::string(id) + "\"}";
    };
    EXPECT_EQ(client.error("session/set_mode", mode("full-access")),
              "-32602 A hook refused this setting change: not here");
    (void)client.result("session/set_mode", mode("auto"));
    EXPECT_EQ(client.leave().value, 0);
    EXPECT_EQ(zelk.home.read("clone/end.json"), "") << "no prompt, no session";
    AcpClient ended(command({"acp", "--ask"}));
    model.add({.text = "Hello."});
    (void)ended.result("session/prompt", R"({"sessionId":")" + ended.open_session() +
                                             R"(","prompt":[{"type":"text","text":"hi"}]})");
    (void)ended.process().signal_group(SIGTERM);
    EXPECT_EQ(ended.leave().value, SIGTERM);
    EXPECT_TRUE(zelk.home.read("clone/end.json").contains(R"("zelk_surface":"acp")"));

    Terminal::Options options;
    options.columns = 110;
    Terminal terminal(command({}), options);
    ASSERT_TRUE(terminal.shows(" · tiny")) << terminal.screen();
    terminal.type("/permissions full-access\r");
    EXPECT_TRUE(terminal.shows("A hook refused this setting change: not here")) << terminal.screen();
    terminal.type("/hook test SessionEnd --match exit\r");
    EXPECT_TRUE(terminal.shows("Esc twice stops it")) << terminal.screen();
    terminal.type("h\x1b[27u\x1b[27u");
    EXPECT_TRUE(terminal.shows("Its hooks were stopped.")) << terminal.screen();
    model.add({.text = "Hello."});
    terminal.type("i\r");
    EXPECT_TRUE(terminal.shows("┃ hi\n")) << "the draft stands: " << terminal.screen();
    EXPECT_TRUE(terminal.shows("Hello.")) << terminal.screen();
    unlink((zelk.home / "clone/end.json").c_str());
    terminal.hang_up();
    (void)terminal.wait_for_end();
    EXPECT_TRUE(zelk.home.read("clone/end.json").contains(R"("reason":"exit")"));
}

// Whatever it drops of its environment, and whoever adopts what it started.
TEST_F(Hooks, AnAgentPassesForNoPerson) {
    zelk.home.write("clone/.zelk/hooks.json", "{\"hooks\":{" + hook("Stop", "", "touch ran") + "}}");
    const std::string program =
        "env -i HOME=" + zelk.home.path() + " ZELK_HOME= " + command({}).argv[0] + " hook ";
    model.add({.calls = {{"shell",
                          fmt::format(R"({{"command":"{0} trust; setsid -w {0} test Stop"}})", program)}}});
    model.add({.text = "Done."});
    EXPECT_TRUE(run({"ask", "--full-access", "go"}).end.ok());
    const auto results = model.requests().back().results;
    ASSERT_EQ(results.size(), 1u);
    EXPECT_TRUE(results[0].contains("zelk hook trust needs a person")) << results[0];
    EXPECT_TRUE(results[0].contains("Skipped 1 waiting hook")) << results[0];
}

// Whatever a hook does, it is over in its time, and what it said is told.
TEST_F(Hooks, MayMisbehave) {
    struct Case {
        std::string_view command, told;
        int seconds = 50;  // that it may take
    };
    for (const Case& c : {Case{"exit 0", "decision: proceed"},  // without reading a word of its input
                          Case{"yes", "wrote more output than zelk reads"},
                          Case{"trap '' TERM; while :; do sleep 1; done", "timed out", 2},
                          Case{"sleep 60 & echo '{}'", "decision: proceed"},  // its child holds the output
                          Case{"echo '{\\\"decision\\\": }'", "stdout is not valid JSON"},
                          Case{"echo '{\\\"hookSpecificOutput\\\":{\\\"hookEventName\\\":\\\"Stop\\\"}}'",
                               "hookEventName is"},
                          Case{"/nowhere/at/all", "exited with code 127"}}) {
        write_hooks(hook("PreToolUse", "", c.command, fmt::format(R"(,"timeout":{})", c.seconds)));
        const int64_t start = monotonic_ms();
        const RunResult ran = run({"hook", "test", "PreToolUse", "--match", "shell", "--input",
                                   R"({"tool_input":{"text":")" + std::string(100'000, 'x') + "\"}}"});
        EXPECT_TRUE(ran.out.contains(c.told)) << c.command << "\n" << ran.out << ran.err;
        EXPECT_LT(monotonic_ms() - start, 40'000) << c.command;
    }
}

}  // namespace
}  // namespace zelk::test
