#include "base/sync/input_loop.h"

#include <gtest/gtest.h>
#include <poll.h>

#include "base/sync/thread.h"
#include "base/test_switches.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

void join_a_thread() {
    Thread::start("slow", [] { ::poll(nullptr, 0, 100); })->join();
}

TEST(InputLoop, MustNotWait) {
    const test::TempEnvironment strict(test_switch_name(TestSwitch::end_at_blocked_loop), "1");
    join_a_thread();  // anybody else may
    {
        InputLoop loop;
        Thread::start("quick", [] {})->join();  // nothing to wait for
    }
    auto on_loop = [](auto work) {
        InputLoop loop;
        work();
    };
    on_loop([] {
        KnownWait wait("closing", {BlockingWork::thread_join});
        join_a_thread();
    });
    EXPECT_DEATH(on_loop(join_a_thread), "blocking work on the input loop: thread_join");
    EXPECT_DEATH(on_loop([] {
                     KnownWait wait("closing", {BlockingWork::request_open});
                     join_a_thread();
                 }),
                 "blocking work on the input loop: thread_join");
    EXPECT_DEATH(on_loop([] { KnownWait wait("closing", {BlockingWork::thread_join}); }),
                 "input loop wait closing is listed but did not wait");
}

}  // namespace
}  // namespace zelk
