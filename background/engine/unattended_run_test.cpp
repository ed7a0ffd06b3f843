/*
 * Checks run_unattended from its start to its end, with a bash script that ZELK_BIN names in the
 * place of the engine. The script runs its prompt as shell code, so each test writes the engine's
 * behaviour into the order itself: events on standard output, complaints on standard error, and an
 * exit code or a signal.
 */
#include "background/engine/unattended_run.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>

#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::background {
namespace {

using enum RunEnd::How;

// In place of the engine, a program that does as its prompt says.
class UnattendedRun : public testing::Test {
protected:
    UnattendedRun() {
        // `cat` reads until the input ends, so the script starts its work only because
        // run_unattended closes the input after the prompt. The members below already exist when
        // this body runs.
        const std::string program = home.write("engine", "#!/bin/bash\neval \"$(cat)\"\n");
        ::chmod(program.c_str(), 0700);
    }
    // Declared first, because the variables and the store below take their paths from it.
    test::TempFolder home;
    const test::TempEnvironment state{"ZELK_HOME", (home / ".zelk").c_str()},
        program{"ZELK_BIN", (home / "engine").c_str()};
    const std::unique_ptr<AppStore> store = AppStore::open(home / ".zelk");
};

TEST_F(UnattendedRun, EndsAsTheEngineTells) {
    // One event on one line, in single quotes for the shell, so the members can't hold a single
    // quote themselves.
    const auto result = [](const std::string& members) {
        return "echo '{\"type\":\"result\"," + members + "}'; ";
    };
    const auto say = [](const std::string& line) { return "echo '" + line + "' >&2; "; };
    struct Case {
        std::string script;
        RunEnd::How how;
        std::string_view why, last, all;
    };
    // The cases go through the sources of `why`: error line, error name, notice, blocked action,
    // and an exit without a result.
    for (const Case& c : {
             // In the raw string \n is still a JSON escape, which turns into a real line break
             // when the event is parsed. The expected text therefore holds real ones.
             Case{result(R"("output":"Looking.\n\nFound.","final_output":"Found.","exit_code":0)"), done, "",
                  "Found.", "Looking.\n\nFound."},
             Case{say("Reading notes.txt") + say("zelk ask: content too large") +
                      result(R"("output":"Looking.","exit_code":1,"error":"ContentTooLarge")") + "exit 1",
                  failed, "content too large", "Looking.", "Looking."},
             Case{result(R"("exit_code":1,"error":"UnknownConfiguredProvider")") + "exit 1", failed,
                  "unknown configured provider", "", ""},
             Case{say("zelk ask: skipped a server") +
                      result(R"("exit_code":1,"error":"x","notices":[{"text":"20 steps are enough."}])") +
                      "exit 1",
                  failed, "20 steps are enough.", "", ""},
             Case{say("zelk ask: blocked action: Running ls") + say("zelk ask: rerun with --auto") +
                      result(R"("exit_code":1,"error":"NonInteractivePermissionRequired")") + "exit 1",
                  blocked, "Running ls", "", ""},
             Case{say("Segmentation fault") + "kill -9 $$", failed, "Segmentation fault", "", ""},
             Case{"kill -9 $$", failed, "The engine stopped without a reason.", "", ""},
         }) {
        const RunEnd end = run_unattended({.folder = home.path(), .prompt = c.script}, *store, Cancel());
        EXPECT_EQ(end.how, c.how) << c.script;
        EXPECT_EQ(end.why, c.why) << c.script;
        EXPECT_EQ(end.last, c.last) << c.script;
        EXPECT_EQ(end.all, c.all) << c.script;
    }
    // This order has no prompt and needs none: it ends before a process is started.
    EXPECT_EQ(run_unattended({.folder = "/gone"}, *store, Cancel()).why,
              "The folder /gone isn't there any more.");
}

TEST_F(UnattendedRun, TellsWhatItWaitsFor) {
    // Written on the child's thread and read after the run has returned, when nobody calls back
    // any more.
    std::string heard;
    (void)run_unattended({.folder = home.path(), .prompt = "echo '[notice] Offline · retrying in 1s' >&2"},
                         *store, Cancel(), [&](const ToolActivity& activity) { heard = activity.target; });
    EXPECT_EQ(heard, "Offline · retrying in 1s");
}

TEST_F(UnattendedRun, GoesWithAllThatItStarted) {
    // This and `end` stand before the thread, so they outlive it even when the assertion below
    // leaves early and the thread is joined on the way out.
    const Cancel stop;
    RunEnd end;
    std::jthread run([&] {
        end =
            run_unattended({.folder = home.path(), .prompt = "sleep 60 & echo $! > pid; wait"}, *store, stop);
    });
    // The newline comes last, so the number in the file is complete once it is there.
    ASSERT_TRUE(test::until([&] { return home.read("pid").ends_with("\n"); }));
    stop.request();
    run.join();
    EXPECT_EQ(end.how, stopped);
    // The number is that of the background `sleep`, a child of the script, so this fails if only
    // the script itself was ended.
    EXPECT_TRUE(test::ends(std::stoi(home.read("pid"))));
}

}  // namespace
}  // namespace zelk::background
