#pragma once
#include <poll.h>

#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <vector>

#include "base/files/fd.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"

namespace zelk::tui {

class Waker;

// The one wait of the terminal's thread. Whoever waits for something brings a Waker or posts; at rest nothing
// wakes up.
class Loop {
public:
    Loop();
    ~Loop();  // waits for the threads of all Jobs, which were told to stop
    Loop(const Loop&) = delete;
    Loop& operator=(const Loop&) = delete;

    void wait(Deadline at_most = {});  // until something came
    // Runs the next of what came: first what was posted, in order, then the Wakers'. False: nothing is left.
    bool run_next();
    void post(std::function<void()> f);  // any thread

private:
    friend class Jobs;
    friend class Waker;

    Fd posted_fd_;
    std::mutex mutex_;
    std::deque<std::function<void()>> posted_;
    std::vector<Waker*> wakers_;  // as they were made
    std::vector<pollfd> polled_;
    std::list<Thread> threads_;  // of Jobs
};

// A descriptor, a moment, or both, for as long as it lives.
class Waker {
public:
    explicit Waker(Loop& loop, std::function<void()> woken = {});  // without a function it only ends the wait
    ~Waker();
    Waker(const Waker&) = delete;
    Waker& operator=(const Waker&) = delete;

    void watch(int fd, short events = POLLIN);  // -1: none
    void at(Deadline when);                     // once; a moment that another one replaces doesn't come

private:
    friend class Loop;

    Loop& loop_;
    std::function<void()> woken_;
    int fd_ = -1;
    short events_{};
    Deadline at_;
    bool ready_{}, passed_{};
};

}  // namespace zelk::tui
