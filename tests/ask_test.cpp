/*
 * Runs the real program as a child process, in a home of the test's own, against a model server
 * inside the test process, and checks its output, errors, status, files and requests. Most tests
 * queue answers with model.add() before a run, in the order in which the program will ask for
 * them. Home, queue and recorded requests last for the whole test, so a later run can resume an
 * earlier one's session, and requests().back() is the latest request of all runs so far. Tests
 * that must act in the middle of a run use a server with a callback, a terminal or a started child
 * instead.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <filesystem>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/process/pidfd.h"
#include "base/text/cut.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"
#include "tests/until.h"

namespace zelk {
namespace {

using test::ModelAnswer;
using test::ModelServer;
using Words = std::vector<std::string>;

// Keeps runs that lose their connection short. command() and ask() pass it on; a test that calls
// zelk.run() itself goes without it unless it names it, and tests that want to see a retry give
// 60000 instead.
const Words kImpatient{"ZELK_TEST_RECOVERY_RETRY_BUDGET_MS=100"};

// The real program with a declared connection to a model of the test's own.
class Ask : public testing::Test {
protected:
    // Both members exist before this body runs, so the server's address is known when the settings
    // are written. A test that calls use_model() again or writes settings.json itself changes the
    // connection for its later runs.
    Ask() { use_model(zelk.home, model.url("/v1")); }

    // Only builds the command, for tests that change its folder or arguments first, or start it in
    // a terminal or as a child.
    Command command(Words words) const {
        words.insert(words.begin(), "ask");
        return zelk.command(std::move(words), kImpatient);
    }
    // Runs to the end, with `input` as the program's standard input.
    RunResult ask(Words words, std::string_view input = {}) const {
        words.insert(words.begin(), "ask");
        return zelk.run(std::move(words), kImpatient, input);
    }

    test::Program zelk;
    // Starts without answers: each test queues its own before the request that needs them.
    ModelServer model{std::vector<ModelAnswer>{}};
};

// A line that isn't JSON fails the test and is left out of the result, so indexes after it shift.
// The trim keeps the last line break from making one more, empty line.
std::vector<json::Document> lines_of(const std::string& text) {
    std::vector<json::Document> lines;
    for (std::string_view line : split(trim(text), '\n')) {
        auto parsed = json::Document::parse(std::string(line));
        EXPECT_TRUE(parsed) << line;
        if (parsed) lines.push_back(std::move(*parsed));
    }
    return lines;
}

// Reads one byte at a time, so nothing after `end` is taken from the stream. It has no deadline:
// it returns when `end` has come, or with what there is when the stream closes or fails.
std::string read_until(const Fd& stream, std::string_view end) {
    std::string text;
    for (char c; !text.ends_with(end) && read(stream.get(), &c, 1) == 1;) text += c;
    return text;
}

TEST_F(Ask, AnswersReadsFilesAndGoesOn) {
    model.add({.text = "An answer.\n"});
    // The words of the command line reach the model joined by single blanks.
    RunResult first = ask({"what", "is", "this?"});
    EXPECT_EQ(first.end.value, 0) << first.err;
    EXPECT_EQ(first.out, "An answer.\n");
    EXPECT_EQ(model.requests().back().prompt, "what is this?");

    zelk.home.write("note.txt", "remember the milk\n");
    model.add({.text = "Let me see.", .calls = {{"read_file", R"({"path":"note.txt"})"}}});
    model.add({.text = "Milk."});
    // No prompt stands among the arguments here, so it comes from standard input.
    RunResult second = ask({"--resume", "last"}, "and the note?\n");
    EXPECT_EQ(second.end.value, 0) << second.err;
    // Texts from two steps of one turn are set apart by a blank line.
    EXPECT_EQ(second.out, "Let me see.\n\nMilk.");
    auto requests = model.requests();
    // One request from the first run and two from the second: the one answered with a call, and
    // the one that brings its result.
    ASSERT_EQ(requests.size(), 3u);
    EXPECT_TRUE(requests[2].http.body.contains("An answer.")) << "the conversation goes on";
    ASSERT_EQ(requests[2].results.size(), 1u);
    EXPECT_TRUE(requests[2].results[0].contains("remember the milk"));
}

TEST_F(Ask, ItsInstructionsCanComeUnseen) {
    // The command prints the variable in brackets, so "[]" proves that the program took its
    // instructions from the environment without handing them on to what it starts.
    model.add({.calls = {{"shell", R"({"command":"echo [$ZELK_SYSTEM_TEXT]"})"}}});
    model.add({.text = "Done."});
    (void)zelk.run({"ask", "--full-access", "go"}, {"ZELK_SYSTEM_TEXT=You are a gardener."});
    EXPECT_TRUE(model.requests().back().system.contains("You are a gardener."));
    EXPECT_TRUE(model.requests().back().results.at(0).contains("[]")) << "other runs aren't it, too";
}

TEST_F(Ask, SearchesTheWebWhereTheGatewayDoes) {
    model.add({.text = "Hello."});
    (void)ask({"what is in this folder?"});
    EXPECT_TRUE(contains(model.requests().back().tools, "web_fetch"));
    EXPECT_FALSE(contains(model.requests().back().tools, "web_search"));

    // Without a declared connection, the provider comes from the environment given below. Titles
    // are off, as a request for one would take an answer from the queue.
    zelk.home.write(".zelk/settings.json", R"({"session_titles":false})");
    model.add({.calls = {{"web_search", R"({"query":"cats"})"}}});
    // The search is a request of its own, between the two of the turn. This answer is for it, so
    // it has to stand second in the queue.
    model.add({.calls = {{.name = "exa_search", .result = R"([{"title":"Cats","url":"https://e.org/"}])"}}});
    model.add({.text = "There are."});
    RunResult found =
        zelk.run({"ask", "any cats?"}, {"ZELK_GATEWAY_BASE_URL=" + model.url(), "SORVANE_API_KEY=any"});
    EXPECT_EQ(found.out, "There are.") << found.err;
    EXPECT_TRUE(found.err.contains("Found 1 result for cats")) << found.err;
    ASSERT_EQ(model.requests().back().results.size(), 1u);
    // The model gets the hits as Markdown links, made from the title and url of the JSON above.
    EXPECT_TRUE(model.requests().back().results[0].contains("- [Cats](https://e.org/)"));
}

TEST_F(Ask, TheEnvironmentsProviderGoesBeforeTheSessions) {
    // Both providers lead to the same server, and only the path of the request tells which of them
    // was used.
    auto path_of_last = [&] { return model.requests().back().http.target; };
    model.add({.text = "one"});
    (void)ask({"what is in this folder?"});
    const std::string own = path_of_last();
    model.add({.text = "two"});
    // The environment names another provider than the one the session began with, for this run
    // alone.
    const RunResult there =
        zelk.run({"ask", "--resume", "last", "and there?"},
                 {"ZELK_PROVIDER=gateway", "ZELK_GATEWAY_BASE_URL=" + model.url(), "SORVANE_API_KEY=any"});
    EXPECT_EQ(there.out, "two") << there.err;
    EXPECT_NE(path_of_last(), own);
    model.add({.text = "three"});
    EXPECT_EQ(ask({"--resume", "last", "and here?"}).out, "three");
    EXPECT_EQ(path_of_last(), own) << "it was for one run";
}

// One with an account whose address this build doesn't know, though another provider is set up.
TEST_F(Ask, AnOldConversationSaysHowItGoesOn) {
    // The session has to begin with the gateway alone and be resumed with only the declared
    // connection, so the settings are set aside here and put back after the first run.
    const std::string settings = zelk.home.read(".zelk/settings.json");
    zelk.home.write(".zelk/settings.json", R"({"session_titles":false})");
    model.add({.text = "one"});
    EXPECT_EQ(zelk.run({"ask", "hi"}, {"ZELK_GATEWAY_BASE_URL=" + model.url(), "SORVANE_API_KEY=any"}).out,
              "one");
    zelk.home.write(".zelk/settings.json", settings);
    const RunResult refused = ask({"--resume", "last", "and now?"});
    EXPECT_EQ(refused.end.value, 1);
    const size_t at = refused.err.find("run zelk --resume ");
    ASSERT_NE(at, std::string::npos) << refused.err;
    const std::string line(trim(std::string_view(refused.err).substr(at), ".\n"));
    // Splits the advice into six words: "run", "zelk", "--resume", the session, and one more
    // option with its value. Words 2 to 5 are then passed on as they stand, which proves that the
    // advice works when followed.
    const std::vector<std::string_view> words = split(line, ' ');
    const Words way(words.begin(), words.end());
    ASSERT_EQ(way.size(), 6u) << refused.err;
    model.add({.text = "two"});
    EXPECT_EQ(ask({way[2], way[3], way[4], way[5], "and now?"}).out, "two");
    model.add({.text = "three"});
    EXPECT_EQ(ask({"--resume", "last", "again"}).out, "three") << "from then on it opens everywhere";
}

TEST_F(Ask, AnEffortThatTheModelLacksIsNoRunAtAll) {
    // Empty settings leave no declared connection, so the environment's gateway is used.
    zelk.home.write(".zelk/settings.json", "{}");
    const RunResult run = zelk.run({"ask", "--model", "tiny/model", "--effort", "max", "think"},
                                   {"ZELK_GATEWAY_BASE_URL=" + model.url(), "SORVANE_API_KEY=any"});
    // Status 2 means the arguments were wrong, as with an unknown flag; a run that started and
    // failed ends with 1. That no request was made shows the check comes before any prompt is
    // sent.
    EXPECT_EQ(run.end.value, 2);
    EXPECT_EQ(run.err,
              "zelk ask: Reasoning effort \"max\" is not available for model \"tiny/model\" "
              "(available: low, high)\n");
    EXPECT_TRUE(model.requests().empty());
}

TEST_F(Ask, SessionsGoOnInTheirOwnFolder) {
    // Writing a file is what makes the folder, which the run below needs as its working folder.
    zelk.home.write("project/a.txt", "");
    model.add({.text = "one"});
    Command first = command({"--json", "begin"});
    first.cwd = zelk.home / "project";
    auto began = run(first, {});
    ASSERT_TRUE(began && began->end.ok()) << began->err;
    std::string id(lines_of(began->out).at(0)["session_id"].text());

    model.add({.text = "two"});
    // A session can be named by its folder as well as by its id. This run starts elsewhere, so the
    // program has to change to the session's folder and say so.
    RunResult again = ask({"--resume", zelk.home / ".zelk/sessions/v2/" + id, "go on"});
    EXPECT_EQ(again.out, "two");
    EXPECT_EQ(again.err, "zelk ask: working in " + zelk.home / "project" + ", this session's folder\n");

    // With the old folder gone, the session can't go back to it; the run still succeeds in another
    // and names both.
    rename((zelk.home / "project").c_str(), (zelk.home / "moved").c_str());
    model.add({.text = "three"});
    EXPECT_TRUE(ask({"--resume", id, "and on"})
                    .err.contains("/project no longer exists · this session now works in "));

    zelk.home.write("caf\xe9/a.txt", "");  // a name from before UTF-8
    // Both a new session and a resumed one have to cope with a folder whose name isn't valid
    // UTF-8.
    for (const Words& words : {Words{"one"}, Words{"--resume", "last", "two"}}) {
        model.add({.text = "yes"});
        Command old = command(words);
        old.cwd = zelk.home / "caf\xe9";
        const auto ran = run(old, {});
        EXPECT_EQ(ran->out, "yes") << words[0];
        EXPECT_TRUE(ran->end.ok()) << ran->err;
    }
}

// A model is asked for a title while the first one works, and nobody waits for it.
TEST_F(Ask, NamesItsSessionBesideTheTurn) {
    // Chooses by what a request says and not by its place in a queue, since the title is asked for
    // while the turn runs and the two may arrive in either order.
    ModelServer both([&](const test::ModelRequest& request) -> ModelAnswer {
        if (request.system.starts_with("Generate a short title")) return {.text = "Milk and bread"};
        if (request.results.empty()) return {.calls = {{"read_file", R"({"path":"."})"}}};
        // Holds back the turn's last answer until the trace reports the title. Without this the
        // run could end first, and the title would be missing by chance.
        EXPECT_TRUE(test::until([&] { return zelk.home.read("trace").contains("the title is there"); }));
        return {.text = "It takes its time to say it."};
    });
    use_model(zelk.home, both.url("/v1"), R"("session_titles":true,)");
    const std::string trace = "ZELK_TRACE_LOG=" + (zelk.home / "trace");
    EXPECT_EQ(zelk.run({"ask", "please buy some milk and bread"}, {trace}).end.value, 0);
    EXPECT_TRUE(zelk.run({"sessions"}).out.contains("Milk and bread"));
}

TEST_F(Ask, TellsProgramsWhatHappens) {
    zelk.home.write("note.txt", "hello\n");
    model.add({.text = "Reading.", .calls = {{"read_file", R"({"path":"note.txt"})", "c1"}}});
    model.add({.text = "Done."});
    RunResult run = ask({"--stream-events", "read it"});
    EXPECT_EQ(run.end.value, 0) << run.err;
    auto lines = lines_of(run.out);
    // The start of the turn, the start and the end of the tool call, and the result. The model's
    // texts have no event of their own here; they come in the result.
    ASSERT_EQ(lines.size(), 4u) << run.out;
    EXPECT_EQ(lines[0]["type"].text(), "turn_start");
    EXPECT_EQ(lines[0]["provider"].text(), "local");
    EXPECT_EQ(lines[1]["type"].text(), "tool_start");
    EXPECT_EQ(lines[1]["target"].text(), "note.txt");
    EXPECT_EQ(lines[2]["status"].text(), "completed");
    EXPECT_EQ(lines[3]["type"].text(), "result");
    // `output` joins the texts of all steps, while `final_output` has only that of the last.
    EXPECT_EQ(lines[3]["output"].text(), "Reading.\n\nDone.");
    EXPECT_EQ(lines[3]["final_output"].text(), "Done.");
    EXPECT_EQ(lines[3]["tool_calls"][size_t{0}]["call_id"].text(), "c1");

    // Reads the session back from disk with another command, so this checks what was saved and not
    // just what was reported.
    const auto saved = lines_of(zelk.run({"session", "last", "--tail", "1", "--json"}).out);
    ASSERT_EQ(saved.size(), 1u);
    EXPECT_EQ(saved[0]["first_turn"].integer(), 1);
    const json::Value turn = saved[0]["history"][size_t{0}];
    EXPECT_EQ(turn["user"].raw(), R"({"text":"read it","images":[]})");
    EXPECT_EQ(turn["assistant"].text(), "Done.");
    const json::Value result = turn["execution"]["tool_steps"][size_t{0}]["tool_results"][size_t{0}];
    EXPECT_TRUE(result["output"].text().contains("hello")) << turn.raw();

    // The flag is wrong, but --json still counts: the refusal comes as one JSON line with the exit
    // status in it.
    auto refused = lines_of(ask({"--json", "--no-such-flag", "x"}).out);
    ASSERT_EQ(refused.size(), 1u);
    EXPECT_EQ(refused[0]["error"].text(), "InvalidAskArgs");
    EXPECT_EQ(refused[0]["exit_code"].integer(), 2);
    // The reason is told twice, as a notice in the JSON and as a line on the error stream, so that
    // both programs and people find it.
    const RunResult blind = ask({"--stream-events", "--image", "no.png", "x"});
    const auto unseen = lines_of(blind.out);
    EXPECT_EQ(unseen.at(0)["error"].text(), "FileNotFound: no.png");
    EXPECT_EQ(unseen.at(0)["notices"][0]["text"].text(),
              "failed to attach image \"no.png\": image file not found");
    EXPECT_EQ(blind.err, "zelk ask: failed to attach image \"no.png\": image file not found\n");
    EXPECT_EQ(ask({"--image", "/", "x"}).err,
              "zelk ask: failed to attach image \"/\": the path names a folder, not a file\n");
}

TEST_F(Ask, TellsCommandsWithoutTheirSecrets) {
    for (const std::string mode : {"--full-access", "--ask"}) {
        model.add({.calls = {{"shell", R"({"command":"true -H 'Authorization: Bearer hunter2hunter2'"})"}}});
        // With --ask and no terminal the run ends at the blocked command. A second answer would
        // stay in the queue and be given to a later request.
        if (mode == "--full-access") model.add({.text = "Done."});
        const RunResult run = ask({mode, "--stream-events", "call it"});
        EXPECT_TRUE(run.out.contains("true -H 'Authorization: [redacted]'")) << run.out;
        // Looks for just the first part of the token, in both streams, so a half-hidden one would
        // fail as well.
        EXPECT_FALSE((run.out + run.err).contains("hunter2")) << run.out << run.err;
    }
}

TEST_F(Ask, NamesWhatIsBlockedWhenNobodyCanApprove) {
    // Nothing here can answer a question: the run has no terminal, so --ask has to end it with
    // status 1.
    ModelAnswer writes{.calls = {{"write_file", R"({"path":"out.txt","content":"x"})"}}};
    model.add(writes);
    RunResult run = ask({"--ask", "write"});
    EXPECT_EQ(run.end.value, 1);
    EXPECT_TRUE(run.err.starts_with(
        "zelk ask: this action needs your approval, and zelk ask can't ask you\nzelk ask: blocked action: "))
        << run.err;
    EXPECT_TRUE(run.err.contains("out.txt\nzelk ask: rerun with --auto")) << run.err;

    model.add(writes);
    auto lines = lines_of(ask({"--ask", "--stream-events", "write"}).out);
    ASSERT_EQ(lines.size(), 4u);
    EXPECT_EQ(lines[2]["status"].text(), "denied");
    EXPECT_EQ(lines[3]["error"].text(), "NonInteractivePermissionRequired");
    EXPECT_TRUE(lines[3]["notices"][0]["text"].text().starts_with("this action needs your approval, and "))
        << lines[3].root().raw();
    EXPECT_EQ(lines[3]["exit_code"].integer(), 1);
    // One request from each of the two runs: a denied call ends the run instead of going back to
    // the model as a result.
    EXPECT_EQ(model.requests().size(), 2u) << "the model is not asked again";
}

TEST_F(Ask, AsksAtTheTerminal) {
    // The path holds an escape sequence that clears the screen. Printed raw, it would wipe away
    // the very thing that the person is asked to approve.
    ModelAnswer writes{.calls = {{"write_file", R"({"path":"o\u001b[2Jut.txt","content":"x"})"}}};
    // The refusal goes first, since a file written by the other pass would still be there.
    for (bool yes : {false, true}) {
        model.add(writes);
        model.add({.text = "Well."});
        test::Terminal terminal(command({"--ask", "write"}), {});
        ASSERT_TRUE(terminal.shows("Approve? [y/N]"));
        EXPECT_TRUE(terminal.screen().contains("\\x1b[2Jut.txt\n+x\n")) << "nothing hides what is written";
        // Only a plain "y" is tried as consent; "yes please" has to count as a no.
        terminal.type(yes ? "y\r" : "yes please\r");
        EXPECT_EQ(terminal.wait_for_end(), 0);
        EXPECT_EQ(model.requests().back().results.size(), 1u) << "the model hears of it, and goes on";
        // The test relies on read() giving an empty text for a file that isn't there.
        EXPECT_EQ(zelk.home.read("o\x1b[2Jut.txt"), yes ? "x" : "");
    }
}

TEST_F(Ask, NothingPushesACommandOffTheTerminal) {
    // So many blanks would move "; ls" out of sight if they were printed as they are. The question
    // has to show the second command, with the gap replaced by its length.
    const std::string command_line = "touch one" + std::string(3000, ' ') + "; ls";
    model.add({.calls = {{"shell", R"({"action":"run","command":")" + command_line + "\"}"}}});
    model.add({.text = "Well."});
    test::Terminal terminal(command({"--ask", "write"}), {});
    ASSERT_TRUE(terminal.shows("Approve? [y/N]"));
    EXPECT_TRUE(terminal.screen().contains("run:\n  touch one\n… 3000 blanks\n; ls\n")) << terminal.screen();
    terminal.type("n\r");
    EXPECT_EQ(terminal.wait_for_end(), 0);
}

TEST_F(Ask, ShowsOnATerminalWhatHappens) {
    std::string code = "```\n";
    // Enough rows to make the terminal scroll while the answer is still coming.
    for (int i = 0; i < 40; ++i) code += "row " + std::to_string(i) + "\n";
    zelk.home.write("note.txt", "hello\n");
    model.add({.text = "Some **bold** words.", .calls = {{"read_file", R"({"path":"note.txt"})"}}});
    model.add({.text = code + "```\nDone."});
    // The cursor starts in the middle of a row, so the program has to begin a new one before its
    // first line.
    test::Terminal terminal(command({"go"}), {.before = "half a row"});
    EXPECT_EQ(terminal.wait_for_end(), 0);
    std::string shown = terminal.scrollback() + "\n" + terminal.screen();
    EXPECT_TRUE(shown.starts_with("half a row\nzelk v")) << shown;
    EXPECT_TRUE(shown.contains(" · tiny · zelk ask --help\n\n  Some bold words.\n")) << shown;
    EXPECT_TRUE(shown.contains("note.txt")) << shown;
    for (int i = 0; i < 40; ++i) {
        std::string row = "row " + std::to_string(i) + "\n";
        // Each row must be there exactly once: redrawing may neither lose nor repeat what has
        // scrolled away. The line break in `row` keeps "row 1" from matching "row 10".
        EXPECT_TRUE(shown.contains(row) && shown.find(row) == shown.rfind(row)) << row << shown;
    }
    EXPECT_TRUE(trim(shown).ends_with("Done.")) << shown;
    EXPECT_TRUE(terminal.as_before());
}

TEST_F(Ask, NoAnswerCommandsATerminal) {
    // The first sequence would set the window's title and has to come out as visible text. The
    // joiner U+200D is invisible too, but it holds the emoji together and must stay.
    model.add({.text = "An \x1b]0;answer\x07é 👩\u200d💻."});
    test::Terminal plain(command({"go"}), {.environment = {"TERM=dumb"}});
    EXPECT_EQ(plain.wait_for_end(), 0);
    EXPECT_TRUE(plain.output().contains("An \\x1b]0;answer\\x07é 👩\u200d💻.")) << plain.output();
}

TEST_F(Ask, LeavesTheTerminalInOrderWhenInterrupted) {
    // The stream stays open after this text, so the run is still waiting when Ctrl-C is typed. The
    // star has no partner yet, and is already hidden on the screen.
    model.add({.text = "One *half", .end = ModelAnswer::End::silent});
    test::Terminal terminal(command({"go"}), {});
    ASSERT_TRUE(terminal.shows("One half"));
    terminal.type("\x03");
    // SIGINT is 2, so this is 130, the status by which shells report that signal.
    EXPECT_EQ(terminal.wait_for_end(), 128 + SIGINT);
    EXPECT_TRUE(terminal.screen().contains("One ")) << "what was said stays";
    EXPECT_FALSE(terminal.screen().contains("•")) << terminal.screen();
    EXPECT_TRUE(terminal.as_before());
}

TEST_F(Ask, SaysInOneLineWhatWentWrong) {
    struct Case {
        ModelAnswer answer;
        std::string_view line, error;
    };
    // In the last case the request itself succeeds and the error comes inside the stream; the
    // others are refused with an HTTP status.
    for (const Case& c : {
             Case{{.status = 401, .body = R"({"error":{"message":"bad key"}})"},
                  "authentication failed · HTTP 401 · Check the connection's auth in ~/.zelk/settings.json. "
                  "The provider says: bad key",
                  "ProviderError"},
             Case{{.status = 403, .body = R"({"error":{"message":"not yours"}})"},
                  "API access denied · HTTP 403 · not yours",
                  "ProviderError"},
             Case{{.status = 400, .body = R"({"error":{"message":"no such model","code":"model"}})"},
                  "API request failed · HTTP 400 · model: no such model",
                  "ProviderError"},
             Case{{.error_code = "out_of_memory"}, "API request failed", "ProviderError"},  // in the stream
         }) {
        // Each case is queued twice, once for the plain run and once for the run with --json.
        model.add(c.answer);
        RunResult run = ask({"hello"});
        EXPECT_EQ(run.end.value, 1);
        EXPECT_TRUE(run.err.starts_with("zelk ask: ") && run.err.contains(c.line)) << run.err;
        // One line break in all: the provider's message may not add lines of its own.
        EXPECT_EQ(std::ranges::count(run.err, '\n'), 1) << run.err;
        model.add(c.answer);
        EXPECT_EQ(lines_of(ask({"--json", "hello"}).out).at(0)["error"].text(), c.error);
    }
    for (int i = 0; i < 2; ++i) model.add({.text = "One half", .end = ModelAnswer::End::cut});
    const RunResult broken = ask({"hello"});
    EXPECT_TRUE(broken.err.contains("\nzelk ask: the connection to the model's provider was lost: "))
        << broken.err;
    use_model(zelk.home, "http://127.0.0.1:1/v1");  // nobody listens
    RunResult dead = ask({"hello"});
    EXPECT_EQ(dead.end.value, 1);
    EXPECT_TRUE(
        dead.err.contains(" gives no answer at http://127.0.0.1:1/v1: connection refused; start its "
                          "server, or correct providers."))
        << dead.err;
    // Two messages are expected, first the one with the address and what to do about it, then the
    // short reason as the last line.
    EXPECT_TRUE(dead.err.ends_with("\nzelk ask: the model's provider can't be reached: connection refused\n"))
        << dead.err;
    use_model(zelk.home, "https://models.example/v1");
    // A copy of the usual variables with one more, because zelk.run() takes the whole list. The
    // proxy refuses the connection, and the message must name it and not just the model's address.
    Words behind_proxy = kImpatient;
    behind_proxy.emplace_back("HTTPS_PROXY=http://127.0.0.1:1");
    const RunResult far = zelk.run({"ask", "hello"}, behind_proxy);
    EXPECT_TRUE(far.err.contains(" at https://models.example/v1: the proxy 127.0.0.1:1: connection refused;"))
        << far.err;
    // substr(4) drops "http" and keeps the rest from "://" on, so the address is the same but for
    // its scheme, and the handshake meets a server that speaks plain HTTP.
    const std::string secure = "https" + model.url("/v1").substr(4);  // where it speaks http
    use_model(zelk.home, secure);
    const RunResult plain = ask({"hello"});
    EXPECT_TRUE(plain.err.contains(" gives no answer at " + secure + ": couldn't make a secure connection: "))
        << plain.err;

    // The text is 11 characters long and breaks off there, so the error is at column 12, just
    // behind its end.
    zelk.home.write(".zelk/settings.json", "{\"provider\"");
    RunResult damaged = zelk.run({"ask", "hello"}, {"SORVANE_API_KEY="});
    EXPECT_TRUE(damaged.err.starts_with(
        "zelk ask: note: ~/.zelk/settings.json is ignored: zelk can't read it as settings; line 1, "
        "column 12: the text ends too early\n"))
        << damaged.err;
}

TEST_F(Ask, ShowsABrokenAnswerOnce) {
    const std::string answer = "One half of the answer, and the other half.";
    const ModelAnswer broken{.text = "One half of the answer, ", .end = ModelAnswer::End::broken};
    // The first retry waits one second, which the 100 ms of kImpatient wouldn't allow.
    const Words patient{"ZELK_TEST_RECOVERY_RETRY_BUDGET_MS=60000"};
    // The second answer begins with what the first had already said. The program has to notice
    // this and print only the rest.
    model.add(broken);
    model.add({.text = answer});
    RunResult plain = zelk.run({"ask", "go"}, patient);
    EXPECT_EQ(plain.out, answer) << plain.err;
    EXPECT_TRUE(plain.err.contains("[notice] Connection lost · retrying in 1s (try 2)")) << plain.err;

    // Here the new answer is a different one. What was printed can't be taken back, so it stays,
    // and the new answer follows after a blank line.
    model.add(broken);
    model.add({.text = "Another one."});
    EXPECT_EQ(zelk.run({"ask", "go"}, patient).out, "One half of the answer, \n\nAnother one.");

    // With --json the output is printed only at the end, so the broken attempt needn't show in it.
    model.add(broken);
    model.add({.text = answer});
    EXPECT_EQ(lines_of(zelk.run({"ask", "--json", "go"}, patient).out).at(0)["output"].text(), answer);
}

TEST_F(Ask, EachStepFindsTheOneBeforeInTheProvidersCache) {
    // Only the protocol's name is exchanged in the settings that use_model() wrote; address and
    // model stay.
    std::string settings = zelk.home.read(".zelk/settings.json");
    const std::string_view usual = "openai-chat-completions";
    settings.replace(settings.find(usual), usual.size(), "anthropic-messages");
    zelk.home.write(".zelk/settings.json", settings);
    constexpr int kSteps = 10;
    for (int i = 0; i < kSteps; ++i) {
        const std::string name = "note" + std::to_string(i);
        zelk.home.write(name, "text\n");
        model.add({.calls = {{"read_file", R"({"path":")" + name + "\"}"}}});
    }
    model.add({.text = "Read."});
    EXPECT_EQ(ask({"read"}).out, "Read.");

    struct Sent {
        std::string before, after;  // the conversation's end; without marks
        std::vector<size_t> marks;
    };
    constexpr std::string_view kMark = R"(,"cache_control":{"type":"ephemeral"})";
    std::vector<Sent> sent;
    for (const test::ModelRequest& request : model.requests()) {
        std::string body = request.http.body;
        Sent& one = sent.emplace_back();
        // Notes where each mark was and cuts it out. As earlier marks are gone by then, each
        // position counts in the body without marks, and so can be compared between requests whose
        // marks differ.
        for (size_t at; (at = body.find(kMark)) != body.npos; body.erase(at, kMark.size()))
            one.marks.push_back(at);
        // Splits the body where the conversation ends and the tools begin, because each request
        // makes the conversation longer while the tools should stay the same.
        const size_t end = body.rfind(R"(],"tools":[)");
        one.before = body.substr(0, end);
        one.after = body.substr(end);
    }
    // Ten requests that are answered with a call and the one that is answered with text.
    ASSERT_EQ(sent.size(), kSteps + 1u);
    ASSERT_EQ(sent[0].marks.size(), 2u);
    for (size_t i = 1; i < sent.size(); ++i) {
        // A cache helps only if the beginning is the same byte for byte, so each conversation has
        // to begin with the whole of the one before.
        EXPECT_TRUE(sent[i].before.starts_with(sent[i - 1].before));
        EXPECT_EQ(sent[i].after, sent[i - 1].after);
        ASSERT_EQ(sent[i].marks.size(), 3u);
        EXPECT_EQ(sent[i].marks[0], sent[0].marks[0]);
        // The middle mark stands where the last request had its final one. That is the point up to
        // which the provider already knows the text.
        EXPECT_EQ(sent[i].marks[1], sent[i - 1].marks.back());
        // The newest mark belongs inside the last content block, in front of its closing "}]}", so
        // three characters before the end.
        EXPECT_EQ(sent[i].marks[2], sent[i].before.size() - std::string_view("}]}").size());
    }

    auto marked = [&] { return model.requests().back().http.body.contains("cache_control"); };
    // A server may refuse the marks with status 400. The same request then has to go out again
    // without them, and so does the next one in that run, which is the one marked() looks at.
    model.add({.status = 400, .body = R"({"error":{"message":"system: Input should be a valid string"}})"});
    model.add({.calls = {{"read_file", R"({"path":"note0"})"}}});
    model.add({.text = "Plain."});
    EXPECT_EQ(ask({"read"}).out, "Plain.");
    EXPECT_FALSE(marked()) << "the server doesn't know them";
    model.add({.text = "Off."});
    EXPECT_EQ(zelk.run({"ask", "read"}, {"ZELK_PROMPT_CACHING=off"}).out, "Off.");
    EXPECT_FALSE(marked());
}

TEST_F(Ask, JoinsAnAnswerThatWasCut) {
    // "length" means that the answer reached its limit, so the program asks the model to go on and
    // joins the parts without a gap.
    const ModelAnswer cut{.text = "forty-t", .finish = "length"};
    // The continuation breaks off as well, and its retry repeats "wo of". The parts "forty-t" and
    // "wo of them" make "forty-two of them", with the repeated words only once.
    const ModelAnswer broken{.text = "wo of", .end = ModelAnswer::End::broken};
    for (const bool json : {false, true}) {
        model.add(cut);
        model.add(broken);
        model.add({.text = "wo of them"});
        Words words{"ask", "how many?"};
        // These words go straight to zelk.run(), so "ask" is already among them and the flag has
        // to come after it.
        if (json) words.insert(words.begin() + 1, "--json");
        const RunResult run = zelk.run(words, {"ZELK_TEST_RECOVERY_RETRY_BUDGET_MS=60000"});
        EXPECT_EQ(json ? lines_of(run.out).at(0)["output"].text() : run.out, "forty-two of them") << run.err;
    }
}

TEST_F(Ask, CallsNoToolFirstWhereTheSettingsSaySo) {
    use_model(zelk.home, model.url("/v1"), R"("first_call_tool_choice":"none",)");
    // An answer cut by its limit brings about a second request without any tool call, which shows
    // that the setting holds for the first one only.
    model.add({.text = "forty-t", .finish = "length"});
    model.add({.text = "wo"});
    EXPECT_EQ(ask({"how many?"}).out, "forty-two");
    ASSERT_EQ(model.requests().size(), 2u);
    EXPECT_TRUE(model.requests()[0].tools.empty());
    EXPECT_FALSE(model.requests()[1].tools.empty()) << "that was the turn's second request";
}

TEST_F(Ask, GoesOnWhereALongerAnswerIsRefused) {
    model.add({.text = "forty-t", .finish = "length"});
    // The request to go on is refused because its limit is above the model's maximum. The program
    // has to ask once more instead of failing, and the half it already has must not be lost.
    model.add({.status = 400,
               .body = R"({"error":{"message":"max_tokens: 65536 > 32000, the maximum for this model"}})"});
    model.add({.text = "wo"});
    const RunResult run = ask({"how many?"});
    EXPECT_EQ(run.out, "forty-two") << run.err;
}

TEST_F(Ask, KeepsWhatAPersonSavedBetweenTwoRuns) {
    zelk.home.write("note.txt", "old\n");
    model.add({.calls = {{"read_file", R"({"path":"note.txt"})"}}});
    model.add({.text = "Read."});
    EXPECT_EQ(ask({"read"}).out, "Read.");
    // Resumes the conversation in which the file was read, lets the model write it, and returns
    // what is in the file afterwards. The run counts as a success even if the write was refused,
    // since the model still answers.
    const auto write = [&](std::string_view text) {
        // The doubled braces are fmt's way to write single ones.
        model.add({.calls = {{"write_file", fmt::format(R"({{"path":"note.txt","content":"{}"}})", text)}}});
        model.add({.text = "Done."});
        EXPECT_EQ(ask({"--resume", "last", "write"}).end.value, 0);
        return zelk.home.read("note.txt");
    };
    EXPECT_EQ(write("one"), "one") << "nobody else was there";
    // File systems tell the time by a clock that is some milliseconds behind; nobody saves that quickly.
    const int64_t ended = ::time(nullptr);
    // Saves again and again until the file's change time is in a later second than `ended`. With
    // `ended` at 100, a change at 100.9 isn't enough and one at 101.0 is, so the change surely
    // comes after the last run.
    EXPECT_TRUE(test::until([&] {
        zelk.home.write("note.txt", "the person's");
        struct stat status{};
        return ::stat((zelk.home / "note.txt").c_str(), &status) == 0 && status.st_ctim.tv_sec > ended;
    }));
    // The file is no longer as the conversation left it, so the model's write must not replace the
    // person's text.
    EXPECT_EQ(write("two"), "the person's");
}

// Programs go by the status, and must not take our own words for an answer.
TEST_F(Ask, SucceedsOnlyWithAnAnswer) {
    const ModelAnswer fails{.text = "I wait.",
                            .calls = {{"shell", R"({"action":"run","command":"test -e ready"})"}}};
    // The same command fails each time, until the program itself ends the turn.
    for (int i = 0; i < 4; ++i) model.add(fails);
    RunResult run = ask({"--yolo", "--json", "wait for it"});
    EXPECT_EQ(run.end.value, 1);
    auto result = lines_of(run.out);
    EXPECT_EQ(result.at(0)["error"].text(), "repeated_shell_execution_failure");
    // The text beside a call isn't an answer, so the final output stays empty. What was said is
    // still in `output`, which is marked as partial.
    EXPECT_EQ(result.at(0)["final_output"].text(), "");
    EXPECT_TRUE(result.at(0)["output"].text().starts_with("I wait.")) << run.out;
    EXPECT_TRUE(result.at(0)["partial"].boolean().value_or(false));

    // These answers have neither text nor calls. Status 1 and an empty output keep a script from
    // taking silence for an answer.
    for (int i = 0; i < 2; ++i) model.add({});
    run = ask({"which port?"});
    EXPECT_EQ(run.end.value, 1) << run.out;
    EXPECT_EQ(run.out, "");
}

TEST_F(Ask, SaysWhenTheAnswerIsNone) {
    // Takes the place of the model's own replies at this path: status 200, but a web page as the
    // body. A good status alone must not pass for an answer.
    model.serve("/v1/chat/completions", [](const http::ServerRequest&, http::Responder& responder) {
        responder.reply(200, {{"Content-Type", "text/html"}}, "<html>It works!</html>");
    });
    RunResult run = ask({"hello"});
    EXPECT_EQ(run.end.value, 1);
    EXPECT_EQ(run.out, "");
    EXPECT_EQ(run.err, "zelk ask: what local sent is no model's answer: <html>It works!</html>\n");
}

TEST_F(Ask, KeepsTheConversationWhenTheDiskIsFull) {
    model.add({.text = "Remember me."});
    ASSERT_EQ(ask({"begin"}).end.value, 0);
    std::string lines;
    // These lines come to 48,890 bytes. The limit below is 24 blocks, which is 12,288 or 24,576
    // bytes depending on the shell's unit, so the file is larger either way.
    for (int i = 0; i < 5000; ++i) lines += "line " + std::to_string(i) + "\n";
    zelk.home.write("big.txt", lines);
    model.add({.calls = {{"read_file", R"({"path":"big.txt"})"}}});
    model.add({.text = "I read it."});
    // The shell sets the limit and then becomes the program, which inherits it. The last "sh"
    // fills $0, so "$@" begins with the program's path.
    Command limited = command({"--resume", "last", "read it"});
    // No file may grow beyond some kilobytes.
    limited.argv.insert(limited.argv.begin(), {"/bin/sh", "-c", "ulimit -f 24; exec \"$@\"", "sh"});
    auto full = run(limited, {});
    ASSERT_TRUE(full);
    EXPECT_EQ(full->end.value, 1) << full->err;
    EXPECT_TRUE(full->err.ends_with("zelk ask: this turn can't be saved: a file-size limit was reached\n"))
        << full->err;

    // The turn that couldn't be saved must not damage what was there before: the session still
    // opens and has its first turn.
    model.add({.text = "Yes."});
    EXPECT_EQ(ask({"--resume", "last", "still there?"}).out, "Yes.");
    EXPECT_TRUE(model.requests().back().http.body.contains("Remember me."));
}

TEST_F(Ask, GoesOnWhenTheModelsWindowIsFull) {
    ModelServer small(test::tiny_model);  // which counts its calls by what the compactions left of them
    small.set_window(15'000);
    use_model(zelk.home, small.url("/v1"));
    // One `seq 1 900` prints 3,492 bytes, so fourteen of them come to 48,888, and older results
    // have to be compacted on the way.
    RunResult run = ask({"--yolo", "repeat 14 seq 1 900"});
    EXPECT_EQ(run.out, "Done 14 times.") << run.err;
    // Fourteen calls and the answer make 15 requests, so at least two more must have come from
    // making room.
    EXPECT_GE(small.requests().size(), 17u) << "with the refusals and the questions for notes";
}

TEST_F(Ask, GoesOnWithoutSaving) {
    // A file stands where the folder for sessions should be, so none can be made. That costs the
    // person a warning, but not the answer.
    zelk.home.write(".zelk/sessions", "in the way");
    model.add({.text = "Still here."});
    RunResult run = ask({"hello"});
    EXPECT_EQ(run.out, "Still here.");
    EXPECT_TRUE(run.err.starts_with("zelk ask: warning: session persistence unavailable; error=") &&
                run.err.ends_with("; continuing without saving\n"))
        << run.err;
}

TEST_F(Ask, EndsByTheSignalAndKeepsWhatWasDone) {
    zelk.home.write("note.txt", "hello\n");
    model.add({.text = "First.", .calls = {{"read_file", R"({"path":"note.txt"})"}}});
    // The stream stays open after "Then", so the run can't end by itself before the signal.
    model.add({.text = "Then", .end = ModelAnswer::End::silent});
    auto child = Child::start(command({"go"}));
    ASSERT_TRUE(child);
    // Once this text is out, the first step is complete and its result is there to be kept.
    read_until(child->out(), "Then");
    child->signal_group(SIGINT);
    auto end = child->wait(Deadline::in_ms(60'000));
    ASSERT_TRUE(end);
    // The program has to die by the signal itself and not exit with a number, so that whoever
    // started it can tell.
    EXPECT_EQ(end->kind, ChildEnd::Kind::signaled);
    EXPECT_EQ(end->value, SIGINT);

    model.add({.text = "Yes."});
    EXPECT_EQ(ask({"--resume", "last", "still there?"}).out, "Yes.");
    std::string body = model.requests().back().http.body;
    // The resumed conversation has the finished step of the interrupted turn: its text and the
    // file's content with its line number. In the JSON body the tab between them is written as \t.
    EXPECT_TRUE(body.contains("First.") && body.contains("1\\thello")) << body;
}

TEST_F(Ask, CommandsEndWithTheirTimeOrTheRun) {
    // The command is put into the JSON as it is, so it must not contain quotes or backslashes.
    auto shell = [](const std::string& command) {
        return ModelAnswer{.calls = {{"shell", R"({"action":"run","command":")" + command + R"("})"}}};
    };
    model.add(shell("sleep 1000"));
    model.add({.text = "Too slow."});
    // The timeout is given in seconds and reported in milliseconds. It ends the command but not
    // the turn, and the model hears of it.
    RunResult limited = ask({"--full-access", "--timeout", "1", "wait"});
    EXPECT_EQ(limited.out, "Too slow.") << limited.err;
    EXPECT_TRUE(model.requests().back().results.at(0).contains("timed out after 1000 ms"));

    // `exec` lets sleep take over the shell's process, so the number printed before is that of the
    // sleeper. The full stop marks where the number ends.
    model.add(shell("echo pid $$.; exec sleep 1000"));
    auto child = Child::start(command({"--full-access", "wait"}));
    ASSERT_TRUE(child);
    std::string err = read_until(child->err(), ".\n");
    // From "pid 812." the part after "pid " is taken, and stoi stops at the full stop, giving 812.
    // The descriptor is opened while the process lives, so it can't come to mean a later one with
    // the same number.
    Fd sleeper(pidfd_open(std::stoi(err.substr(err.rfind("pid ") + 4)), 0));
    ASSERT_TRUE(sleeper) << err;
    child->signal_group(SIGINT);
    EXPECT_EQ(child->wait(Deadline::in_ms(60'000))->value, SIGINT);
    // A pidfd becomes readable when its process ends, so this waits for the sleeper without being
    // its parent.
    EXPECT_TRUE(wait_for_fd(sleeper.get(), POLLIN, Deadline::in_ms(60'000), Cancel::never()))
        << "the command ended with the run";
}

TEST_F(Ask, KeepsWhatATurnChangedBesideTheRepository) {
    // Name and address come with each call, so committing doesn't depend on the machine's git
    // settings. It returns the trimmed output, or nothing if git can't be started; a failure of
    // git itself isn't reported.
    auto git = [&](Words words) {
        words.insert(words.begin(), {"git", "-c", "user.name=a", "-c", "user.email=a@b"});
        auto done = zelk::run({.argv = words, .cwd = zelk.home.path()}, {});
        return done ? std::string(trim(done->out)) : "";
    };
    zelk.home.write("project/kept", "one\n");
    git({"init", "-q", "project"});
    git({"-C", "project", "add", "."});
    git({"-C", "project", "commit", "-qm", "first"});
    test::use_model(zelk.home, model.url("/v1"),
                    R"("permission_mode":"full-access","experimental":{"workspace_capture":true},)");

    namespace fs = std::filesystem;
    std::string store;
    Words commits;
    // One that takes more than two seconds is given up: a machine that busy gets another try.
    const bool in_time = test::until([&] {
        // Each try starts from the same state: no session, no new file, and a change in `kept`
        // that isn't committed.
        fs::remove_all(zelk.home / ".zelk/sessions");
        fs::remove(zelk.home / "project/new");
        zelk.home.write("project/kept", "never committed\n");
        model.add({.calls = {{"shell", R"({"command":"cat kept"})"}}});
        // This is the step that changes files. The one before it only reads, so a difference
        // between the two captures must come from here.
        model.add({.calls = {{"shell", R"({"command":"echo gone > kept; echo b > new"})"}}});
        model.add({.text = "Done."});
        Command asked = command({"--json", "go"});
        asked.cwd = zelk.home / "project";
        const auto ran = zelk::run(std::move(asked), {});
        EXPECT_TRUE(ran && ran->end.ok());

        std::string log;
        // The sessions were removed above, so the log found here is from this try.
        for (const auto& entry : fs::recursive_directory_iterator(zelk.home / ".zelk")) {
            if (entry.path().filename() == "log.jsonl") log = entry.path();
            if (entry.path().filename() == "store.git") store = entry.path();
        }
        commits.clear();
        bool none_late = true;
        for (const json::Document& line : lines_of(*read_file(log, 1 << 20))) {
            if (line.root()["type"].string() != "workspace_capture") continue;
            commits.emplace_back(line.root()["data"]["commit"].string().value_or("none"));
            // A single capture that came too late spoils the try, since its commit would be
            // missing from the comparison.
            none_late &= line.root()["data"]["reason"].string() != "timeout";
        }
        return none_late;
    });
    ASSERT_TRUE(in_time);
    ASSERT_EQ(commits.size(), 2u);
    // Between the two captures one file was modified and one added, though neither change was ever
    // committed in the project.
    EXPECT_EQ(git({"--git-dir=" + store, "diff", "--name-status", commits[0], commits[1]}),
              "M\tkept\nA\tnew");
    // The first capture has the file as it was on disk when the turn began, not as the
    // repository's last commit has it.
    EXPECT_EQ(git({"--git-dir=" + store, "show", commits[0] + ":kept"}), "never committed");
}

TEST_F(Ask, ADraftIsPublishedByGhOrShown) {
    // PATH holds this one folder only, so a gh installed on the machine can't be found and run by
    // mistake.
    const auto publish = [&] { return zelk.run({"issue", "--create"}, {"PATH=" + (zelk.home / "bin")}); };
    EXPECT_EQ(publish().err, "zelk issue: gh is not installed\n");
    EXPECT_TRUE(model.requests().empty()) << "nothing is paid for in vain";
    zelk.home.write("bin/gh",
                    "#!/bin/sh\n[ \"$1\" = --version ] && exit\n[ -e no ] && echo no >&2 && exit 1\n"
                    "printf '<%s>' \"$@\"\n");
    std::filesystem::permissions(zelk.home / "bin/gh", std::filesystem::perms::owner_all);
    model.add({.text = "## It's $(broken)\n\n## Summary\nx\n"});
    // The first heading becomes the title and the rest the body. The brackets show that each
    // arrives as one argument, with $(broken) unchanged, so no shell has read it.
    EXPECT_EQ(publish().out, "<issue><create><--title><It's $(broken)><--body><## Summary\nx>\n");
    EXPECT_TRUE(zelk.run({"sessions"}).out.contains("Issue draft"));  // not what each draft is told
    // From now on gh refuses. The draft then goes to the output, so the text isn't lost, and the
    // status still says that nothing was published.
    zelk.home.write("no", "");
    model.add({.text = "A title\n\nA body"});
    const RunResult refused = publish();
    EXPECT_EQ(refused.out, "A title\n\nA body\n");
    EXPECT_EQ(refused.err, "zelk issue: no\n");
    EXPECT_EQ(refused.end.value, 1);
}

// As in a container that runs with the number of somebody outside.
TEST_F(Ask, CommandsRunForAUserWithoutAName) {
    const Words somebody = {"unshare", "--map-user=4242", "--"};
    Command command = this->command({"--full-access", "say it"});
    command.argv.insert(command.argv.begin(), somebody.begin(), somebody.end());
    // Tries the same mapping with a harmless command first. Where the system doesn't allow it, the
    // test is skipped and not failed.
    if (const auto probe = run({.argv = {"unshare", "--map-user=4242", "true"}}, {});
        !probe || !probe->end.ok())
        GTEST_SKIP() << "needs user namespaces";
    // The raw string needs a delimiter of its own, because the command contains a bracket followed
    // by a quote, which would end it early.
    model.add({.calls = {{"shell", R"j({"command":"echo I am $(id -u)"})j"}}});
    model.add({.text = "Said."});
    const auto ended = run(command, {});
    ASSERT_TRUE(ended);
    EXPECT_TRUE(ended->err.contains("I am 4242")) << ended->err;
}

TEST_F(Ask, CommandsFindTheProgramThatWasReplacedMeanwhile) {
    // Linux adds " (deleted)" to the path of a running program whose file was removed. The first
    // pass removes the file; the second uses one that really has this name, so the ending can't
    // just be cut off.
    for (std::string name : {"zelk", "zelk (deleted)"}) {
        const std::string program = zelk.home / name;
        Command started = command({"--full-access", "run echo [$ZELK_BIN]"});
        std::error_code elsewhere;  // on another file system
        // A link to the file itself, so removing it later leaves the real program alone. Hard
        // links can't cross file systems, hence the copy if it fails.
        std::filesystem::create_hard_link(std::filesystem::canonical(started.argv[0]), program, elsewhere);
        if (elsewhere) std::filesystem::copy_file(started.argv[0], program);
        started.argv[0] = program;
        ModelServer updating([&](const test::ModelRequest& request) {
            // Removed at the first request, when the program is already running but hasn't started
            // the command yet.
            if (name == "zelk" && request.results.empty()) std::filesystem::remove(program);
            return tiny_model(request);
        });
        use_model(zelk.home, updating.url("/v1"));
        auto ended = run(started, {});
        ASSERT_TRUE(ended);
        // In both passes the command has to see the path by which the program was started.
        EXPECT_TRUE(ended->out.contains("[" + program + "]")) << ended->out << ended->err;
    }
}

}  // namespace
}  // namespace zelk
