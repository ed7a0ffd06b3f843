#pragma once
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "base/error.h"
#include "base/sync/deadline.h"

namespace zelk {

// Tells a piece of work to stop, and wakes whatever it waits for. Copies share one state; any thread may ask
// for the stop (a signal handler may not: it writes to a pipe that a thread reads). Waits that end this way
// answer the error `Cancelled`.
class Cancel {
public:
    Cancel();
    static const Cancel& never();

    void request() const;
    bool requested() const noexcept;

    // Waits for the request, and no longer than until then; answers whether it has come.
    bool wait(Deadline until = {}) const;

    // A token that is cancelled with this one, or alone.
    Cancel child() const;

    // For poll(2): readable from the request on. Opened at the first call; -1 for never().
    int fd() const;

    // Runs `wake` once on the request, on the requesting thread, at once if it came already. After the
    // destructor it does not run and is not running.
    class Callback {
    public:
        Callback(const Cancel& cancel, std::function<void()> wake);
        ~Callback();
        Callback(const Callback&) = delete;
        Callback& operator=(const Callback&) = delete;

    private:
        friend class Cancel;
        struct Node;
        std::shared_ptr<Node> node_;
    };

private:
    struct State;
    explicit Cancel(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;  // null: never
};

// Waits for the condition. `Cancelled` or `Timeout` when that comes first; the lock is
// held again in any case.
Result<void> wait_until(std::unique_lock<std::mutex>& lock, std::condition_variable& changed,
                        Deadline deadline, const Cancel& cancel, const std::function<bool()>& condition);

// Waits for events (as in poll(2)) on the descriptor; answers those that came.
Result<short> wait_for_fd(int fd, short events, Deadline deadline, const Cancel& cancel);

}  // namespace zelk
