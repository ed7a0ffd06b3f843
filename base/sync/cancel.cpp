/*
 * Lets one request end waits of different kinds. A shared state holds the flag, an eventfd for
 * polling and the registered callbacks. Its mutex orders a request against new registrations and
 * the opening of the descriptor, so that whoever comes late finds the flag set. Callbacks run
 * outside that mutex, under a lock of their own node, on which the end of a registration waits. Of
 * the two waits at the end, one is woken by such a callback, the other by the descriptor.
 */
#include "base/sync/cancel.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "base/sync/input_loop.h"

namespace zelk {

struct Cancel::Callback::Node {
    std::function<void()> wake;
    // Keeps the state there for the registration's destructor, even when the last token is gone.
    // The circle this makes with `callbacks` is broken by a request or by that destructor.
    std::shared_ptr<State> state;
    std::recursive_mutex running;  // recursive: a callback may end its own registration
    bool gone = false;

    void run() {
        std::lock_guard lock(running);
        if (!gone) std::exchange(gone, true), wake();
    }
};

struct Cancel::State {
    std::atomic<bool> requested{false};
    std::mutex mutex;
    int event = -1;
    std::vector<std::shared_ptr<Callback::Node>> callbacks;
    std::unique_ptr<Callback> parent;

    ~State() {
        parent.reset();
        if (event >= 0) ::close(event);
    }

    void request() {
        std::vector<std::shared_ptr<Callback::Node>> woken;
        {
            std::lock_guard lock(mutex);
            if (requested.exchange(true)) return;
            if (event >= 0) eventfd_write(event, 1);
            // Taken out under the lock but run after it: a callback may end its registration or
            // add one, and both take this mutex.
            woken.swap(callbacks);
        }
        for (auto& node : woken) node->run();
    }
};

Cancel::Cancel() : state_(std::make_shared<State>()) {}

const Cancel& Cancel::never() {
    static const Cancel never{std::shared_ptr<State>()};
    return never;
}

void Cancel::request() const {
    if (state_) state_->request();
}

bool Cancel::requested() const noexcept {
    return state_ && state_->requested.load(std::memory_order_acquire);
}

bool Cancel::wait(Deadline until) const {
    (void)wait_for_fd(fd(), POLLIN, until, never());
    return requested();
}

Cancel Cancel::child() const {
    Cancel child;
    if (state_) {
        // Weak, because the child's state owns this registration: a strong pointer would be a
        // circle that keeps the child's state alive until a request comes.
        std::weak_ptr<State> weak = child.state_;
        child.state_->parent = std::make_unique<Callback>(*this, [weak] {
            if (auto state = weak.lock()) state->request();
        });
    }
    return child;
}

int Cancel::fd() const {
    if (!state_) return -1;
    std::lock_guard lock(state_->mutex);
    if (state_->event < 0) {
        state_->event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        // A request that came before the descriptor was opened had nothing to write to, so it is
        // made up for here.
        if (state_->requested && state_->event >= 0) eventfd_write(state_->event, 1);
    }
    return state_->event;
}

Cancel::Callback::Callback(const Cancel& cancel, std::function<void()> wake) {
    if (!cancel.state_) return;
    node_ = std::make_shared<Node>();
    node_->wake = std::move(wake);
    node_->state = cancel.state_;
    {
        // Under the mutex that a request holds while it sets the flag and takes the list: either
        // the node is in that list, or the flag is seen here and the node runs below.
        std::lock_guard lock(cancel.state_->mutex);
        if (!cancel.state_->requested) {
            cancel.state_->callbacks.push_back(node_);
            return;
        }
    }
    node_->run();
}

Cancel::Callback::~Callback() {
    if (!node_) return;
    {
        std::lock_guard lock(node_->state->mutex);
        std::erase(node_->state->callbacks, node_);
    }
    // Waits for a `wake` that is running on another thread. One that ends its own registration
    // gets through, as its thread holds this lock already.
    std::lock_guard lock(node_->running);
    node_->gone = true;
}

Result<void> wait_until(std::unique_lock<std::mutex>& lock, std::condition_variable& changed,
                        Deadline deadline, const Cancel& cancel, const std::function<bool()>& condition) {
    std::mutex& mutex = *lock.mutex();
    // Again where the condition held, and somebody was quicker while the lock was free.
    while (!condition()) {
        // The condition was asked first, so it wins over a request or a deadline that came at the
        // same time.
        if (cancel.requested()) return fail("Cancelled");
        if (deadline.passed()) return fail("Timeout");
        before_blocking(BlockingWork::condition_wait);
        lock.unlock();
        // Registered without the lock: the callback takes it, so that no wake falls between test and wait.
        auto callback = std::make_unique<Cancel::Callback>(cancel, [&] {
            std::lock_guard hold(mutex);
            changed.notify_all();
        });
        lock.lock();
        auto done = [&] { return condition() || cancel.requested(); };
        if (deadline.never()) {
            changed.wait(lock, done);
        } else {
            changed.wait_until(lock, deadline.at(), done);
        }
        // Free before the callback ends: its destructor waits for a running `wake`, which may
        // itself be waiting for this mutex.
        lock.unlock();
        callback.reset();
        lock.lock();
    }
    return {};
}

Result<short> wait_for_fd(int fd, short events, Deadline deadline, const Cancel& cancel) {
    // poll skips negative descriptors, so `never()` adds nothing to wait for. The eventfd is not
    // read here and stays readable for other waiters.
    pollfd waits[2] = {{fd, events, 0}, {cancel.fd(), POLLIN, 0}};
    for (;;) {
        int ready = ::poll(waits, 2, deadline.poll_ms());
        if (ready < 0 && errno != EINTR) return fail_errno(errno);
        // A request wins over events that came with it. An interrupted poll gets past these tests
        // and starts again, unless the deadline has passed.
        if (cancel.requested()) return fail("Cancelled");
        if (ready > 0 && waits[0].revents) return waits[0].revents;
        if (ready <= 0 && deadline.passed()) return fail("Timeout");
    }
}

}  // namespace zelk
