/*
 * Plays other windows with forked processes that each hold a BusyFolder until they are killed, and
 * checks what this process sees of them during and after their life.
 */
#include "app/state/busy_folders.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(BusyFolders, AnotherWindowIsHeardAsLongAsItLives) {
    const test::TempFolder home;
    const test::TempEnvironment variable("HOME", home.path().c_str()), state("ZELK_HOME", nullptr);
    home.write("work/sub/file", "");
    home.write(".zelk/worktrees/shop/abc/file", "");
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    // The child writes its byte after the constructor, so when the read returns its file is in
    // place.
    const auto begin = [&](const std::string& folder) {
        const pid_t window = ::fork();
        if (window == 0) {
            const BusyFolder busy(folder);
            (void)::write(ready[1], "r", 1);
            for (;;) ::pause();
        }
        char sign;
        EXPECT_EQ(::read(ready[0], &sign, 1), 1);
        return window;
    };
    // SIGKILL runs no destructor: the file stays and the lock goes with the process.
    const auto end = [](pid_t window) {
        ::kill(window, SIGKILL);
        ::waitpid(window, nullptr, 0);
    };
    {
        const BusyFolder own(home / "work/sub");
        end(begin(home / "work/other"));
        EXPECT_FALSE(own.was_shared());
        end(begin(home / "work"));
        // The mark is a zero byte in own's file, so it outlasts the window that left it.
        EXPECT_TRUE(own.was_shared()) << "it came and went";
    }
    pid_t window = begin(home / "work");
    for (const char* folder : {"work", "work/sub", ""})
        EXPECT_TRUE(is_any_task_running_in(home / folder)) << folder;
    EXPECT_FALSE(is_any_task_running_in(home / ".zelk"));
    end(window);
    EXPECT_FALSE(is_any_task_running_in(home / "work"));
    EXPECT_TRUE(std::filesystem::is_empty(home / ".zelk/running")) << "it left nothing";

    window = begin(home.path());
    EXPECT_TRUE(is_any_task_running_in(home / "work"));
    // The home folder is around the worktree, but also around .zelk, and that excepts it.
    EXPECT_FALSE(is_any_task_running_in(home / ".zelk/worktrees/shop/abc"))
        << "a task that works anywhere holds up no worktree";
    end(window);
}

}  // namespace
}  // namespace zelk::app
