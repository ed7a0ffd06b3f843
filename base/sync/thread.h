#pragma once
#include <pthread.h>

#include <functional>

#include "base/error.h"

namespace zelk {

// A thread with a 16 MiB stack, a signal stack of its own and all signals but its own faults blocked, joined
// when this goes.
// `name` shows in tools, at most 15 bytes. SystemResources when it can't start.
class Thread {
public:
    static Result<Thread> start(const char* name, std::function<void()> work);
    Thread() = default;
    Thread(Thread&& other) noexcept;
    Thread& operator=(Thread&& other) noexcept;
    ~Thread() { join(); }

    void join();
    void detach();
    bool running() const { return joinable_; }  // started and not joined

private:
    pthread_t thread_{};
    bool joinable_ = false;
};

// Gives the calling thread the signal stack that Thread gives its own.
void install_signal_stack();

}  // namespace zelk
