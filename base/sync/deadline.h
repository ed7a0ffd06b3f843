#pragma once
#include <chrono>
#include <cstdint>

namespace zelk {

// Monotonic and wall clock in milliseconds; the second is clamped at 0. Tests move both with TestClock.
int64_t monotonic_ms();
int64_t wall_ms();

// While it lives, the two clocks above stand where the test puts them. Waits still use real time.
class TestClock {
public:
    explicit TestClock(int64_t wall_at);
    ~TestClock();
    TestClock(const TestClock&) = delete;
    TestClock& operator=(const TestClock&) = delete;
    void advance(int64_t ms);
};

// The moment at which a wait gives up. The default never comes.
class Deadline {
public:
    using Clock = std::chrono::steady_clock;

    Deadline() = default;
    explicit Deadline(Clock::time_point at) : at_(at) {}
    static Deadline in(std::chrono::milliseconds time) { return Deadline(Clock::now() + time); }
    static Deadline in_ms(int64_t ms) { return in(std::chrono::milliseconds(ms)); }

    bool never() const { return at_ == Clock::time_point::max(); }
    bool passed() const { return !never() && Clock::now() >= at_; }
    Clock::time_point at() const { return at_; }
    int poll_ms() const;  // for poll(2): rounded up, -1 when it never comes
    Deadline or_earlier(Deadline other) const { return other.at_ < at_ ? other : *this; }

private:
    Clock::time_point at_ = Clock::time_point::max();
};

}  // namespace zelk
