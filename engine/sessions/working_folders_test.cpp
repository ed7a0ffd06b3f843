/*
 * Checks with real processes that a busy folder is noticed while its owner lives and forgotten
 * once it is killed. Child processes hold folders, and the parent asks what it can see of them.
 * HOME leads to a temporary folder, so the notes land in its .zelk/running.
 */
#include "engine/sessions/working_folders.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

TEST(BusyFolders, AStrangerIsHeardAsLongAsItLives) {
    const test::TempFolder home;
    const test::TempEnvironment variable("HOME", home.path().c_str()), state("ZELK_HOME", nullptr);
    home.write("work/sub/file", "");
    home.write(".zelk/worktrees/shop/abc/file", "");
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    // The child writes its byte once the constructor is through, so the parent never asks too
    // early. It then pauses until it is killed, and its destructor doesn't run.
    const auto begin = [&](const std::string& folder, const char* task = "other-1") {
        const pid_t process = ::fork();
        if (process == 0) {
            const BusyFolder busy(folder, task);
            (void)::write(ready[1], "r", 1);
            for (;;) ::pause();
        }
        char sign;
        EXPECT_EQ(::read(ready[0], &sign, 1), 1);
        return process;
    };
    const auto end = [](pid_t process) {
        ::kill(process, SIGKILL);
        ::waitpid(process, nullptr, 0);
    };
    {
        const BusyFolder own(home / "work/sub", "own-1");
        end(begin(home / "work/other"));
        const pid_t helps = begin(home / "work", "own-1");
        EXPECT_FALSE(own.was_shared());
        end(begin(home / "work"));
        EXPECT_TRUE(own.was_shared()) << "it came and went";
        // The helper still holds work here. For own-1 it is no stranger, but with an empty task
        // everybody is.
        EXPECT_FALSE(BusyFolder(home / "work", "own-1").was_shared());
        EXPECT_TRUE(BusyFolder(home / "work", "").was_shared());
        end(helps);
    }
    pid_t process = begin(home / "work");
    for (const char* folder : {"work", "work/sub", ""})
        EXPECT_TRUE(is_any_task_running_in(home / folder)) << folder;
    EXPECT_FALSE(is_any_task_running_in(home / ".zelk"));
    end(process);
    EXPECT_FALSE(is_any_task_running_in(home / "work"));
    // The question just before removed the file: its lock was free, as the process that held it
    // was dead.
    EXPECT_TRUE(std::filesystem::is_empty(home / ".zelk/running")) << "it left nothing";

    // This task's folder lies around .zelk as well, and reaches() leaves our own files out of
    // that.
    process = begin(home.path());
    EXPECT_TRUE(is_any_task_running_in(home / "work"));
    EXPECT_FALSE(is_any_task_running_in(home / ".zelk/worktrees/shop/abc"))
        << "a task that works anywhere holds up no worktree";
    end(process);
}

}  // namespace
}  // namespace zelk::sessions
