/*
 * Gives the monotonic and the wall time in milliseconds, both from one atomic while a TestClock
 * lives, and turns a Deadline into a timeout for poll. Deadlines read the steady clock directly,
 * so a TestClock doesn't move them.
 */
#include "base/sync/deadline.h"

#include <algorithm>
#include <atomic>
#include <climits>

namespace zelk {
namespace {

// Both clocks of a test: the wall clock's milliseconds, or -1 while no test holds them.
std::atomic<int64_t> test_wall{-1};

}  // namespace

int64_t monotonic_ms() {
    if (int64_t at = test_wall.load(std::memory_order_relaxed); at >= 0) return at;
    return std::chrono::duration_cast<std::chrono::milliseconds>(Deadline::Clock::now().time_since_epoch())
        .count();
}

int64_t wall_ms() {
    if (int64_t at = test_wall.load(std::memory_order_relaxed); at >= 0) return at;
    auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::max<int64_t>(0, std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

TestClock::TestClock(int64_t wall_at) { test_wall = wall_at; }
TestClock::~TestClock() { test_wall = -1; }
void TestClock::advance(int64_t ms) { test_wall += ms; }

int Deadline::poll_ms() const {
    if (never()) return -1;
    // Rounded up, so that 0.3 ms left gives 1: with 0, poll would return at once, over and over,
    // until the moment came. A passed deadline gives 0.
    auto left = std::chrono::ceil<std::chrono::milliseconds>(at_ - Clock::now()).count();
    return static_cast<int>(std::clamp<int64_t>(left, 0, INT_MAX));
}

}  // namespace zelk
