/*
 * Tests the shell tool from the outside, with real commands in a temporary folder that is also
 * their HOME. A test builds JSON arguments with command(), run() hands them to the tool and parses
 * the answer, and last_ keeps the raw output. Commands that must be seen to end or to go on are
 * long sleeps, looked up with pgrep. Jobs belong to the tool, so later calls can follow or stop
 * them, and a test that needs other settings makes the tool anew.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include "base/json/json.h"
#include "base/process/child.h"
#include "engine/config/active_settings.h"
#include "engine/tools/results/read_result.h"
#include "engine/tools/shell/command_session.h"
#include "engine/tools/shell/shell_tool.h"
#include "tests/process_memory.h"
#include "tests/run_tool.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::test {
namespace {

json::Document parsed(const tools::ToolOutput& output) {
    auto document = json::Document::parse(output.result.output);
    EXPECT_TRUE(document) << output.result.output;
    return document ? *std::move(document) : json::Document();
}

class Shell : public testing::Test {
protected:
    Shell() : home_("HOME", folder_.path().c_str()) {}
    json::Document run(const std::string& arguments) {
        last_ = run_tool(tool_, folder_.path(), arguments);
        return parsed(last_);
    }
    // What is in more goes in as raw JSON and brings its own comma: ls with ,"timeout_ms":1500
    // becomes {"action":"run","command":"ls","timeout_ms":1500}.
    static std::string command(std::string_view text, std::string_view more = "") {
        return R"({"action":"run","command":)" + json_text(text) + std::string(more) + "}";
    }
    // A command that only waits, and can be told from those of other tests.
    static std::string nap(int number) {
        // In process 1234 nap(2) is "sleep 72.1234": it lasts over a minute, and the fraction
        // tells it from the same nap of another test process.
        return "sleep 7" + std::to_string(number) + "." + std::to_string(getpid());
    }
    static bool runs(const std::string& nap);
    static bool ended(const std::string& nap) {  // before it ends by itself
        return until([&] { return !runs(nap); });
    }
    static std::string json_text(std::string_view text);

    // home_ needs the path of folder_, so it comes after it. tool_ is destroyed before both, while
    // HOME and the folder are still there.
    TempFolder folder_;
    TempEnvironment home_;
    tools::Tool tool_ = tools::shell_tool(tools::make_workshop({}));
    tools::ToolOutput last_;
};

std::string Shell::json_text(std::string_view text) {
    std::string quoted = "\"";
    for (char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        c == '\n' ? quoted += "\\n" : quoted += c;
    }
    return quoted + "\"";
}

bool Shell::runs(const std::string& nap) {
    // With -x the whole command line must match, so a shell that only has the nap somewhere in its
    // script doesn't count.
    auto found = zelk::run({.argv = {"pgrep", "-fx", nap}}, {});
    return found && found->end.ok();
}

TEST_F(Shell, AnswersWithOutputAndExitStatus) {
    auto done = run(command("pwd; echo wrong >&2; exit 3"));
    EXPECT_EQ(done["state"].text(), "completed");
    EXPECT_EQ(done["exit_code"].integer(), 3);
    EXPECT_EQ(done["output_delta"].text(), folder_.path() + "\nwrong\n");
    EXPECT_TRUE(last_.result.failed);
}

TEST_F(Shell, SaysThatItsFolderIsGone) {
    const auto answer = run_tool(tool_, folder_ / "gone", command("ls"));
    EXPECT_TRUE(answer.result.output.contains("the workspace folder is gone")) << answer.result.output;
}

// Both sleeps inherit the trap, as an ignored signal stays ignored across exec, so SIGTERM ends
// neither, and the first must be found outside the process group too.
TEST_F(Shell, EndsTheWholeTreeAtTheTimeLimit) {
    // One has left the session, all ignore the request to end.
    auto done = run(command("trap '' TERM; setsid " + nap(1) + " & " + nap(2), R"(,"timeout_ms":1500)"));
    EXPECT_EQ(done["state"].text(), "stopped");
    EXPECT_EQ(done["error"].text(), "TimeoutExpired");
    EXPECT_EQ(done["notice"].text(), "zelk: timed out after 1500 ms");
    EXPECT_TRUE(ended(nap(1)));
    EXPECT_TRUE(ended(nap(2)));
}

TEST_F(Shell, EndsWhatACommandLeavesBehindButNoServices) {
    // The third may stay: it has a session of its own and writes to a file. The wait for "up"
    // keeps the shell from ending before setsid has taken effect, and exec keeps the process id,
    // so that the $! written to "service" is that of the sleep.
    run(command(nap(1) + " & nohup " + nap(2) + " >/dev/null 2>&1 & setsid bash -c 'touch up; exec " +
                nap(3) + "' >log 2>&1 & until [ -e up ]; do sleep 0.01; done; echo $! >service"));
    EXPECT_TRUE(ended(nap(1)));
    EXPECT_TRUE(ended(nap(2)));
    EXPECT_TRUE(until([&] { return runs(nap(3)); }));
    pid_t service = std::atoi(folder_.read("service").c_str());
    // atoi gives 0 for an empty file, and kill(0, SIGKILL) would hit the process group of the test
    // itself.
    ASSERT_GT(service, 1);
    kill(service, SIGKILL);
}

// Nobody looks after a command that has killed the process above it: it must not run on behind the model's
// back.
TEST_F(Shell, EndsACommandThatKilledItsSession) {
    auto done = run(command("echo begun; kill -9 $PPID; " + nap(1)));
    EXPECT_EQ(done["state"].text(), "lost");
    EXPECT_EQ(done["output_delta"].text(), "begun\n");
    EXPECT_TRUE(ended(nap(1)));
    EXPECT_EQ(run(command("kill -9 $$"))["state"].text(), "completed");
}

TEST_F(Shell, SaysWhenOutputGoesOnBehindTheCommand) {
    std::string heard;
    auto hear = [&](const std::string& loop, int drain) {
        heard.clear();
        // The outer sh ends at once, while the loop, in a session of its own, keeps the output
        // open. With a drain of 300 ms the endless loop is given up as incomplete; with 60 seconds
        // the other one, which takes about 0.9 seconds, can be heard to its end.
        auto end =
            tools::shell::run_in_session({.argv = {"sh", "-c", "setsid sh -c '" + loop + "' &"},
                                          .cwd = folder_.path(),
                                          .environment = {"PATH=/bin:/usr/bin"}},
                                         {.drain = std::chrono::milliseconds(drain)},
                                         {.output = [&](bool, std::string_view bytes) { heard += bytes; }});
        EXPECT_TRUE(end);
        return end && end->output_incomplete;
    };
    // A busy machine may keep one from speaking for so long that it seems to be silent.
    bool incomplete = false;
    for (int tries = 0; tries < 20 && !incomplete; ++tries)
        incomplete = hear("until [ -e over ]; do echo 0; sleep 0.02; done", 300);
    EXPECT_TRUE(incomplete);
    // Ends the loops that the tries above left running.
    folder_.write("over", "");
    for (int tries = 0; tries < 20 && !heard.ends_with("8\n9\n"); ++tries)
        EXPECT_FALSE(hear("for i in 1 2 3 4 5 6 7 8 9; do echo $i; sleep 0.1; done", 60'000));
    EXPECT_TRUE(heard.ends_with("8\n9\n")) << heard;
}

TEST_F(Shell, FollowsACommandOverSeveralCalls) {
    auto begun =
        run(command("echo one; until [ -e go ]; do sleep 0.01; done; echo two", R"(,"yield_time_ms":1)"));
    EXPECT_EQ(begun["state"].text(), "running");
    std::string session = R"("session_id":")" + std::string(begun["session_id"].text()) + "\"}";
    // Sent only once the first call has come back, so the command can't have finished during it.
    run(command("touch go"));
    auto ended = run(R"({"action":"interact",)" + session);
    EXPECT_EQ(ended["state"].text(), "completed");
    // Timing decides which call brings "one", so only the two parts together are fixed.
    EXPECT_EQ(std::string(begun["output_delta"].text()).append(ended["output_delta"].text()), "one\ntwo\n");
    auto gone = run(R"({"action":"interact",)" + session);
    EXPECT_EQ(gone["error"]["code"].text(), "ExecutionNotFound");
}

TEST_F(Shell, EndsItsCommandsWithItself) {
    run(command(nap(1), R"(,"yield_time_ms":1)"));
    auto other = run(command(nap(2), R"(,"yield_time_ms":1)"));
    // Without this wait a sleep that hasn't started yet would pass for one that has ended.
    EXPECT_TRUE(until([&] { return runs(nap(1)) && runs(nap(2)); }));
    auto stopped =
        run(R"({"action":"stop","session_id":")" + std::string(other["session_id"].text()) + "\"}");
    EXPECT_EQ(stopped["state"].text(), "stopped");
    EXPECT_TRUE(ended(nap(2)));
    tool_ = {};
    EXPECT_TRUE(ended(nap(1)));
}

TEST_F(Shell, HasTheUsersAliasesFunctionsAndVariables) {
    folder_.write(
        ".bash_profile",
        "echo started; echo x >>~/starts; export COLOUR=blue; shopt -s extglob; alias hi='echo hello'\n"
        "greet() { echo \"hello $1\"; }\n");
    for (int i = 0; i < 2; ++i) {
        // The expected output has no "started", so what the files print must stay out of it. The
        // pattern +(a)b needs extglob from the profile by the time bash reads that line, and exit
        // 7 shows that it matched.
        auto done = run(command("hi\ngreet you\necho $COLOUR; [[ aab == +(a)b ]] && exit 7"));
        EXPECT_EQ(done["output_delta"].text(), "hello\nhello you\nblue\n");
        EXPECT_EQ(done["exit_code"].integer(), 7);
    }
    EXPECT_EQ(folder_.read("starts"), "x\n");  // the files ran once
    const auto wrong = run(command("greet you\nmissing"));
    EXPECT_TRUE(wrong["output_delta"].text().contains("line 2: missing")) << wrong["output_delta"].text();
    folder_.write(".bash_profile", "export COLOUR=green");
    EXPECT_EQ(run(command("echo $COLOUR"))["output_delta"].text(), "green\n");
    EXPECT_EQ(run(command("echo $COLOUR", R"(,"profile":"clean")"))["output_delta"].text(), "\n");
}

// A virtual environment, for one, is only on the PATH that zelk was started with.
TEST_F(Shell, FindsWhatThePersonPutOnThePath) {
    // Entries that both have mark the places: /venv/bin stood before /usr/bin and goes to the
    // front, /chosen follows /usr/bin, and /behind follows /bin. The workspace folder and
    // "relative" are left out.
    const std::string started = "/venv/bin:" + folder_.path() + ":/usr/bin:/chosen:/bin:relative:/behind";
    const TempEnvironment path("PATH", started.c_str());
    tool_ = tools::shell_tool(tools::make_workshop(
        std::make_shared<config::ActiveSettings>(config::LoadedSettings(), folder_.path())));
    folder_.write(".bash_profile", "PATH=/profile:/usr/bin:/usual:/bin");
    EXPECT_EQ(run(command("echo $PATH"))["output_delta"].text(),
              "/venv/bin:/profile:/usr/bin:/chosen:/usual:/bin:/behind\n");
}

// Many choose a language's version by the folder they start in.
TEST_F(Shell, HasWhatTheStartUpFilesSetForTheWorkspace) {
    folder_.write(".bash_profile", "[ -e .version ] && export VERSION=$(cat .version)");
    folder_.write("project/.version", "18");
    tool_ = tools::shell_tool(tools::make_workshop(
        std::make_shared<config::ActiveSettings>(config::LoadedSettings(), folder_ / "project")));
    // The command itself runs in folder_, which has no .version, so 18 must come from start-up
    // files that ran in "project".
    EXPECT_EQ(run(command("echo $VERSION"))["output_delta"].text(), "18\n");
}

TEST_F(Shell, RunsWhatOnlyReadsWithoutAShell) {
    folder_.write("b.txt", "two\nthree\n");
    auto done = run(command("ls | grep -v a | wc -l"));
    EXPECT_EQ(done["output_delta"].text(), "1\n");
    EXPECT_EQ(run(command("ls missing"))["exit_code"].integer(), 2);
}

TEST_F(Shell, RunsTheStartUpFilesWhereTheyCantBeRemembered) {
    struct Case {
        const char *files, *notice;
    };
    // The first run of the files leaves "ran" behind and then exits or prints 9000000 bytes, more
    // than the 8388608 of 8 MiB. The next run finds "ran" and goes through, so the command still
    // gets COLOUR, along with a notice.
    for (const Case& c :
         {Case{"[ -e ~/ran ] || { touch ~/ran; exit 4; }", "exited before reporting its state"},
          Case{"[ -e ~/ran ] || { touch ~/ran; head -c 9000000 /dev/zero; }", "exceeded 8 MiB"}}) {
        tool_ = tools::shell_tool(tools::make_workshop({}));
        folder_.write(".bash_profile", std::string("export COLOUR=blue\n") + c.files);
        auto done = run(command("echo $COLOUR"));
        EXPECT_EQ(done["output_delta"].text(), "blue\n") << c.notice;
        EXPECT_NE(done["notice"].text().find(c.notice), std::string_view::npos) << done["notice"].text();
        run(command("rm ran"));
    }
}

TEST_F(Shell, KeepsAHugeOutputOutOfMemory) {
    TempEnvironment state("ZELK_HOME", (folder_.path() + "/state").c_str());
    auto session = sessions::OpenSession::create_or_open({.workspace = folder_.path()}).value();
    ASSERT_TRUE(session->begin_turn({.text = "go"}, false));
    const MoreMemory taken;
    auto output =
        run_tool(tool_, folder_.path(), command("echo begin; head -c 40m /dev/zero | tr '\\0' x; echo end"),
                 session.get());
    // Measured before parsed() makes copies of its own. The command prints over 40 MiB, so a limit
    // of 32 leaves no room for holding it whole.
    EXPECT_LT(taken.mib(), 32);
    auto done = parsed(output);
    EXPECT_TRUE(done["output_delta"].text().starts_with("begin\nxx"));
    EXPECT_TRUE(done["output_delta"].text().ends_with("xxend\n"));

    std::string read = R"({"byte_count":20,"start_byte":41943040,"handle":")" +
                       std::string(done["full_output_handle"].text()) + "\"}";
    auto part = run_tool(tools::read_tool_result_tool(), folder_.path(), read, session.get());
    EXPECT_NE(part.result.output.find(">\nxxxxxxxxxxxxxxxxxxxx</command_output>"), std::string::npos)
        << part.result.output;
}

TEST_F(Shell, GivesCommandsNoInputToWaitFor) {
    // Both cat and read meet the end of input at once; if either waited, "none" would not be
    // printed.
    EXPECT_EQ(run(command("cat; read x || echo none"))["output_delta"].text(), "none\n");
}

}  // namespace
}  // namespace zelk::test
