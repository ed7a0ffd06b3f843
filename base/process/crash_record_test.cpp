/*
 * Lets a forked child die of an uncaught exception with the recorder installed, then reads from
 * the parent the record it left in a temporary state folder.
 */
#include "base/process/crash_record.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <stdexcept>

#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(CrashRecord, TellsWhatNobodyCaught) {
    test::TempFolder home;
    test::TempEnvironment state("ZELK_HOME", home.path().c_str());
    pid_t us = fork();
    if (us == 0) {
        // Keeps what the child says while dying out of the test's output.
        close(STDERR_FILENO);
        record_crashes();
        std::function<void()> work = [] { throw std::runtime_error("the dog ate it"); };
        // An exception that leaves a noexcept function calls std::terminate, so no catch further
        // up gets it.
        [&]() noexcept { work(); }();
    }
    int status = 0;
    waitpid(us, &status, 0);
    EXPECT_EQ(WTERMSIG(status), SIGABRT);
    auto file = std::filesystem::directory_iterator(home / "crashes");
    std::string record = home.read("crashes/" + file->path().filename().string());
    EXPECT_TRUE(record.starts_with("Zelk ")) << record;
    EXPECT_TRUE(record.contains("\nthread: main\nat: unknown\nmessage: the dog ate it\n\n")) << record;
}

}  // namespace
}  // namespace zelk
