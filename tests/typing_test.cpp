/*
 * Drives the shell tool with JSON arguments and reads its JSON answers, while real programs run on
 * a terminal in between. start() launches a command with a tty and keeps its session id, type()
 * sends keys to that session, and shows() looks for a text in one answer. The cases go from simple
 * prompts over full-screen programs and nested shells to input that nobody reads, the end of a
 * terminal, and how a call is judged before it runs. They need bash, vim, less, python3 and pgrep
 * on the machine.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "engine/tools/results/read_result.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/shell/shell_tool.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

// The agent types into real programs.
class Typing : public testing::Test {
protected:
    // HOME and ZELK_HOME point into the temporary folder before the session is opened, so the
    // user's own files stay out of the test.
    Typing()
        : home_("HOME", folder_.path().c_str()), state_("ZELK_HOME", (folder_.path() + "/state").c_str()) {
        workshop_.terminals = true;
        tool_ = tools::shell_tool(workshop_);
        session_ = sessions::OpenSession::create_or_open({.workspace = folder_.path()}).value();
        EXPECT_TRUE(session_->begin_turn({.text = "go"}, false));
    }
    // An answer that isn't JSON fails the test and comes back as an empty document, so the caller
    // can go on reading fields from it.
    json::Document call(const std::string& arguments) {
        auto document =
            json::Document::parse(run_tool(tool_, folder_.path(), arguments, session_.get()).result.output);
        EXPECT_TRUE(document) << arguments;
        return document ? *std::move(document) : json::Document();
    }
    // What is in `more` is pasted in as raw JSON before the closing brace, so it has to begin with
    // a comma, as in `,"yield_time_ms":300`. A second start() replaces id_, and type() then
    // reaches the newer program.
    json::Document start(std::string_view command, std::string_view more = "") {
        auto begun = call(R"({"action":"run","tty":true,"command":)" + json::quoted(command) +
                          std::string(more) + "}");
        id_ = begun["session_id"].text();
        return begun;
    }
    json::Document type(std::string_view keys, std::string_view more = "") {
        return call(R"({"action":"interact","session_id":)" + json::quoted(id_) + R"(,"chars":)" +
                    json::quoted(keys) + std::string(more) + "}");
    }
    static bool shows(const json::Document& answer, std::string_view text) {
        return answer["output_delta"].text().contains(text);
    }

    // The order matters: the environment is set from folder_, so the folder has to be built first,
    // and it is destroyed last, after the session, the tool and the workshop.
    TempFolder folder_;
    TempEnvironment home_, state_;
    tools::Workshop workshop_ = tools::make_workshop({});
    tools::Tool tool_;
    std::unique_ptr<sessions::OpenSession> session_;
    std::string id_;
};

TEST_F(Typing, AnswersWhatAProgramAsks) {
    auto asked = start("read -p 'Name: ' name; read -sp 'Password: ' word; echo; echo \"$name $word $TERM\"");
    EXPECT_EQ(asked["state"].text(), "running");
    EXPECT_EQ(asked["backend"].text(), "tty");
    EXPECT_EQ(asked["persistence"].text(), "session");
    EXPECT_EQ(asked["output_delta"].text(), "Name: ");
    // The terminal echoes the typed name and shows the return key as \r\n; then the second prompt
    // follows.
    EXPECT_EQ(type("me\r")["output_delta"].text(), "me\r\nPassword: ");
    auto done = type("secret\r");
    // `read -s` turns the echo off, so the password is missing where it was typed. The first line
    // break comes from the bare `echo`.
    EXPECT_EQ(done["output_delta"].text(), "\r\nme secret xterm-256color\r\n");
    EXPECT_EQ(done["state"].text(), "completed");
    EXPECT_EQ(done["accepted_bytes"].integer(), 7);
    EXPECT_EQ(type("x")["error"].text(), "TerminalEnded");
}

TEST_F(Typing, WritesAFileWithAnEditor) {
    // The editor draws by the locale, so it is tried with UTF-8 and with plain C. The file is
    // removed after each pass, or the second would insert its text before that of the first.
    for (const char* locale : {"C.UTF-8", "C"}) {
        auto opened = start("LC_ALL=" + std::string(locale) + " vim -u NONE -i NONE note.txt");
        EXPECT_TRUE(shows(opened, "~")) << opened["output_delta"].text();
        EXPECT_TRUE(shows(opened, "note.txt")) << opened["output_delta"].text();
        EXPECT_TRUE(shows(type("ihello there"), "hello there"));
        // Escape leaves insert mode, without which `:wq` would end up in the text.
        auto ended = type("\x1b:wq\r");
        EXPECT_EQ(ended["state"].text(), "completed") << ended["output_delta"].text();
        EXPECT_EQ(folder_.read("note.txt"), "hello there\n");
        ::unlink((folder_ / "note.txt").c_str());
    }
}

TEST_F(Typing, LeafsThroughAFile) {
    std::string text;
    for (int i = 1; i <= 100; ++i) text += "line " + std::to_string(i) + "\n";
    folder_.write("long.txt", text);
    auto first = start("less long.txt");
    EXPECT_TRUE(shows(first, "line 23")) << first["output_delta"].text();
    // A screen has 24 rows and less keeps the last for its prompt, so a page is 23 lines: 1 to 23
    // first, then 24 to 46 after a space.
    EXPECT_FALSE(shows(first, "line 24"));
    EXPECT_TRUE(shows(type(" "), "line 46"));
    EXPECT_TRUE(shows(type("/line 77\r"), "line 77"));
    EXPECT_EQ(type("q")["state"].text(), "completed");
}

// Neither a pause between two lines nor one of a line that is written anew asks for anything.
TEST_F(Typing, WaitsForACommandThatAsksForNothing) {
    // The first pause follows a finished line, the second an unfinished `50%` that began with \r.
    // That one ends without a line break, just as a prompt does, yet the answer must wait for the
    // end of the command.
    auto done = start(R"(echo begun; sleep 1.2; printf '\r50%%'; sleep 1.2; printf '\r'; echo done)");
    EXPECT_EQ(done["state"].text(), "completed");
    EXPECT_EQ(done["output_delta"].text(), "begun\r\n\r50%\rdone\r\n");
}

// What has left the screen is said to be missing, and can be read.
TEST_F(Typing, UsesAShellWithinAShell) {
    start("PS1='\\[\\e[32m\\]ok> \\[\\e[0m\\]' bash --norc");
    auto counted = type("seq 100\r");
    // A hundred lines don't fit on 24 rows, so the delta holds the end of them. The prompt comes
    // without its colours and its trailing space.
    EXPECT_TRUE(counted["output_delta"].text().ends_with("99\n100\nok>")) << counted["output_delta"].text();
    EXPECT_EQ(counted["output_truncated"].boolean(), true);
    auto whole =
        run_tool(tools::read_tool_result_tool(), folder_.path(),
                 R"({"handle":)" + json::quoted(counted["full_output_handle"].text()) + "}", session_.get());
    EXPECT_TRUE(whole.result.output.contains("\n2\n3\n4\n")) << whole.result.output;
    // `clear` wipes the word before the answer is made, so it counts as missing although it was
    // printed.
    auto wiped = type("echo seen; clear\r");
    EXPECT_EQ(wiped["output_delta"].text(), "ok>");
    EXPECT_EQ(wiped["output_truncated"].boolean(), true);
    // The short yield brings the call back while sleep still runs, so that the next keys can
    // interrupt it.
    type("sleep 70\r", R"(,"yield_time_ms":300)");
    EXPECT_TRUE(shows(type("\x03"), "^C"));
    EXPECT_EQ(type("exit 3\r")["exit_code"].integer(), 3);
}

TEST_F(Typing, TalksToAnInterpreter) {
    auto begun = start("python3 -q");
    EXPECT_TRUE(shows(begun, ">>>")) << begun["output_delta"].text();
    EXPECT_TRUE(shows(type("6 * 7\r"), "42"));
    EXPECT_TRUE(shows(type("import os; os.get_terminal_size()\r"), "columns=80, lines=24"));
    // Ctrl-D on an empty line is the end of input for the interpreter.
    EXPECT_EQ(type("\x04")["state"].text(), "completed");
}

TEST_F(Typing, IsHeldUpByNobody) {
    // In raw mode without echo, and with a sleep that reads nothing, typed bytes pile up in the
    // terminal. The process id in the number makes this sleep one that pgrep can tell from those
    // of other test runs.
    start("stty raw -echo; echo ready; sleep 71." + std::to_string(getpid()));
    Cancel cancel;
    auto job = workshop_.jobs->find(id_);
    ASSERT_TRUE(job);
    // Of these 4 MiB the terminal takes what fits; type() has to give up after 200 ms and say how
    // much went in, not wait for a reader.
    auto typed = job->terminal()->type(std::string(4 << 20, 'x'), Deadline::in_ms(200), Cancel::never());
    ASSERT_TRUE(typed);
    EXPECT_LT(*typed, 100'000u);
    auto stopped = call(R"({"action":"stop","session_id":")" + id_ + "\"}");
    EXPECT_EQ(stopped["state"].text(), "stopped");
    EXPECT_TRUE(until([] {
        // pgrep fails when nothing matches. With -f and -x the whole command line must be equal,
        // so the shell that was given this text isn't mistaken for the sleep.
        auto left = zelk::run({.argv = {"pgrep", "-fx", "sleep 71." + std::to_string(getpid())}}, {});
        return left && !left->end.ok();
    }));
}

// Interactive shells don't listen to a request to end, and what they started may have a session of its own.
TEST_F(Typing, EndsATerminalWithItsTurnOrItsSession) {
    const std::string nap = "sleep 72." + std::to_string(getpid());
    auto runs = [&] {
        auto found = zelk::run({.argv = {"pgrep", "-fx", nap}}, {});
        return found && found->end.ok();
    };
    // The turn comes first, since the other pass gives up the workshop and the tool that start()
    // needs.
    for (bool by_turn : {true, false}) {
        start("bash --norc");
        type(nap + " &\r");
        // Without this wait the check below could pass before the sleep has even begun.
        EXPECT_TRUE(until(runs));
        if (by_turn) {
            workshop_.jobs->end_terminals(0);
            (void)workshop_.jobs->find(id_)->wait(Deadline::in_ms(60'000), Cancel::never(), Cancel::never(),
                                                  {});
        } else {
            workshop_ = {};
            tool_ = {};
        }
        EXPECT_TRUE(until([&] { return !runs(); }));
    }
}

TEST_F(Typing, IsJudgedByWhatIsTypedAndWhere) {
    // less shows its own version text here, which gives the screen a known word to look for.
    start("less --version >x; exec less x");
    tools::ToolContext context;
    context.workspace_root = context.cwd = folder_.path();
    context.session = session_.get();
    context.cancel = context.steer = &Cancel::never();
    // This prepares a call and reads its action without running it, so neither the keys nor the
    // `ls` below take effect.
    auto action = [&](const std::string& arguments) {
        auto prepared = tool_.prepare({.id = "1", .name = "shell", .arguments_json = arguments}, context);
        EXPECT_TRUE(prepared);
        return std::get<std::unique_ptr<tools::ToolRun>>(*prepared)->action();
    };
    const std::string session = R"({"action":"interact","session_id":")" + id_ + "\"";
    EXPECT_TRUE(action(session + "}").read_only);
    EXPECT_TRUE(action(session + R"(,"chars":""})").read_only);
    // In the raw string \r is still a JSON escape; the tool decodes it to the return key, which is
    // what typed.text is compared with. In less, `!sh` would open a shell, so such keys can't
    // count as reading.
    const policy::Action typing = action(session + R"(,"chars":"!sh\r"})");
    EXPECT_FALSE(typing.read_only);
    const auto& typed = std::get<policy::TypedInput>(typing.detail);
    EXPECT_EQ(typed.text, "!sh\r");
    EXPECT_TRUE(typed.screen.contains("less ")) << typed.screen;
    // A program that only reads runs without a question, but not where it takes commands.
    const auto run = action(R"({"action":"run","command":"ls","tty":true})");
    EXPECT_FALSE(std::get<policy::CommandAction>(run.detail).plan);
}

}  // namespace
}  // namespace zelk::test
