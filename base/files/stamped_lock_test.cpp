/*
 * Checks both ends of waiting for a StampedLock: a waiter outlasts its limit while the holder
 * keeps stamping, and gives up on one that has stopped.
 */
#include "base/files/stamped_lock.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/sync/deadline.h"
#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(StampedLock, WaitsForAHolderThatShowsSignsOfLife) {
    test::TempFolder temp;
    Folder folder = *Folder::open(temp.path());
    TestClock clock(1'000'000);
    auto held = StampedLock::take(folder, "x.lock", 0, "test", "x");
    ASSERT_TRUE(held);
    EXPECT_EQ(StampedLock::take(folder, "x.lock", 0, "test", "x").error(), "LockBusy");

    test::TempEnvironment wish("ZELK_TEST_AUTH_LOCK_CONTENTION", "1");
    Result<void> outcome;
    std::jthread waits([&] {
        auto lock = StampedLock::take(folder, "x.lock", 17'000, "test", "x");
        if (!lock) outcome = std::unexpected(lock.error());
    });
    // The clock may move only once the waiter has begun; a later start would make its wait shorter
    // than the test means it to be.
    auto shown = [&] { return folder.exists("auth-lock-contention").value(); };
    while (!shown()) std::this_thread::yield();
    // Longer than the limit, but never so long without a stamp.
    for (int i = 0; i < 4; ++i) {
        // 40 seconds pass in all, against a limit of 17, but the last stamp is never older than
        // 10.
        clock.advance(10'000);
        held->stamp();
    }
    { StampedLock released = std::move(*held); }
    waits.join();
    EXPECT_TRUE(outcome) << outcome.error().name;
}

TEST(StampedLock, GivesUpOnAHolderThatHangs) {
    test::TempFolder temp;
    Folder folder = *Folder::open(temp.path());
    auto held = StampedLock::take(folder, "x.lock", 0, "test", "x");
    ASSERT_TRUE(held);
    // Without a TestClock the time has to pass by itself. This is read before the call, so the
    // difference can't come out below the limit.
    int64_t started = monotonic_ms();
    EXPECT_EQ(StampedLock::take(folder, "x.lock", 30, "test", "x").error(), "LockBusy");
    EXPECT_GE(monotonic_ms() - started, 30);
}

}  // namespace
}  // namespace zelk
