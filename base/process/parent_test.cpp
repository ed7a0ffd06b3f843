/*
 * Checks that a forked process ends by SIGTERM once the process it was tied to is gone.
 */
#include "base/process/parent.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/process/child.h"

namespace zelk {
namespace {

TEST(Parent, TakesUsWithIt) {
    auto served = Child::start({.argv = {"sleep", "100"}});
    ASSERT_TRUE(served);
    pid_t us = fork();
    if (us == 0) {
        setpgid(0, 0);  // a leader ends its whole group, at once
        end_with(served->pid());
        for (;;) pause();
    }
    // It may be gone before the fork watches it; a number no longer found counts as ended.
    served->stop(std::chrono::milliseconds(0));
    int status = 0;
    ASSERT_EQ(waitpid(us, &status, 0), us);
    EXPECT_EQ(WTERMSIG(status), SIGTERM);
}

}  // namespace
}  // namespace zelk
