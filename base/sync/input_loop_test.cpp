/*
 * Checks that before_blocking does nothing off the loop's thread, that joining a thread already
 * gone is allowed on it, and that a join which has to wait ends the process.
 */
#include "base/sync/input_loop.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <string>

#include "base/sync/thread.h"
#include "base/test_switches.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk {
namespace {

void join_a_thread() {  // which ends with the process
    Thread::start("slow", [] {
        for (;;) ::pause();
    })->join();
}

TEST(InputLoop, MustNotWait) {
    const test::TempEnvironment strict(test_switch_name(TestSwitch::end_at_blocked_loop), "1");
    before_blocking(BlockingWork::thread_join);  // anybody else may
    std::atomic<pid_t> id = 0;
    auto quick = Thread::start("quick", [&] { id = ::gettid(); });
    // Waits until the kernel has dropped the thread, so that the join below ends within its short
    // grace. An id of 0 means that the thread hasn't run yet.
    EXPECT_TRUE(test::until(
        [&] { return id && ::access(("/proc/self/task/" + std::to_string(id)).c_str(), F_OK) != 0; }));
    {
        const InputLoop loop;
        quick->join();  // nothing to wait for
    }
    const InputLoop loop;
    // The statement runs in a child process, so the abort leaves this one alive.
    EXPECT_DEATH(join_a_thread(), "blocking work on the input loop: thread_join");
}

}  // namespace
}  // namespace zelk
