/*
 * Checks that a request reaches waits on a condition, a descriptor and the token itself, that a
 * wait survives losing what it waited for, and that a child's request stays with the child.
 */
#include "base/sync/cancel.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <thread>

namespace zelk {
namespace {

TEST(Cancel, WakesEveryKindOfWait) {
    Cancel parent;
    Cancel cancel = parent.child();
    std::mutex mutex;
    std::condition_variable changed;
    std::jthread condition_wait([&] {
        std::unique_lock lock(mutex);
        EXPECT_EQ(wait_until(lock, changed, {}, cancel, [] { return false; }).error(), "Cancelled");
    });
    // poll ignores descriptor -1, so only the request can end this wait.
    std::jthread poll_wait([&] { EXPECT_EQ(wait_for_fd(-1, POLLIN, {}, cancel).error(), "Cancelled"); });
    std::jthread plain_wait([&] { EXPECT_TRUE(cancel.wait()); });
    // May come before or after the threads begin to wait; they must end either way.
    parent.request();
    condition_wait.join();
    poll_wait.join();
    plain_wait.join();
    EXPECT_TRUE(cancel.requested());
}

// Others may have taken what was waited for before the lock is held again.
TEST(Cancel, AWaitGoesOnWhenSomebodyElseWasQuicker) {
    std::mutex mutex;
    std::condition_variable changed;
    std::unique_lock lock(mutex);
    int looks = 0;
    // Look 1 fails, look 2 ends the inner wait, look 3 fails as if somebody had taken it. Look 4
    // ends the second wait and look 5 the loop.
    EXPECT_TRUE(wait_until(lock, changed, {}, Cancel(), [&] { return ++looks % 3 == 2 || looks > 3; }));
}

TEST(Cancel, ChildLeavesItsParentAlone) {
    Cancel parent;
    parent.child().request();
    EXPECT_FALSE(parent.requested());
    EXPECT_FALSE(parent.wait(Deadline::in_ms(1)));
}

}  // namespace
}  // namespace zelk
