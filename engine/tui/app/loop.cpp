/*
 * One poll() over an eventfd for posts and the descriptors and moments of all Wakers. wait() just
 * marks what came; run_next() then runs one thing at a time, so a function may post, or make and
 * end Wakers, between two steps. Posting is open to any thread, the rest belongs to the loop's.
 */
#include "engine/tui/app/loop.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <utility>

namespace zelk::tui {

Loop::Loop() : posted_fd_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

Loop::~Loop() {
    // The threads go first, as they may post until they end.
    threads_.clear();
    while (!posted_.empty()) (void)std::exchange(posted_, {});  // they may own Wakers
}

void Loop::wait(Deadline at_most) {
    polled_.assign(1, {posted_fd_.get(), POLLIN, 0});
    for (const Waker* waker : wakers_) {
        polled_.push_back({waker->fd_, waker->events_, 0});
        at_most = at_most.or_earlier(waker->at_);
    }
    ::poll(polled_.data(), polled_.size(), at_most.poll_ms());
    eventfd_t count;
    if (polled_[0].revents) eventfd_read(posted_fd_.get(), &count);
    for (size_t i = 0; i < wakers_.size(); ++i) {
        Waker& waker = *wakers_[i];
        // Slot 0 is the eventfd for posts, so Waker 0 is found in slot 1.
        waker.ready_ = polled_[i + 1].revents;
        waker.passed_ = waker.at_.passed();
        // A moment counts once; left in place, it would end each later wait at once.
        if (waker.passed_) waker.at_ = {};
    }
}

bool Loop::run_next() {
    std::function<void()> next;
    {
        std::lock_guard lock(mutex_);
        if (!posted_.empty()) {
            next = std::move(posted_.front());
            posted_.pop_front();
        }
    }
    // Called without the lock, since the function may post and the mutex isn't recursive.
    if (!next) {
        auto woken = std::ranges::find_if(
            wakers_, [](Waker* waker) { return waker->woken_ && (waker->ready_ || waker->passed_); });
        if (woken == wakers_.end()) return false;
        (*woken)->ready_ = (*woken)->passed_ = false;
        next = (*woken)->woken_;  // a copy: it may end its own Waker
    }
    next();
    return true;
}

void Loop::post(std::function<void()> f) {
    std::lock_guard lock(mutex_);
    posted_.push_back(std::move(f));
    eventfd_write(posted_fd_.get(), 1);
}

Waker::Waker(Loop& loop, std::function<void()> woken) : loop_(loop), woken_(std::move(woken)) {
    loop_.wakers_.push_back(this);
}

Waker::~Waker() { std::erase(loop_.wakers_, this); }

void Waker::watch(int fd, short events) {
    // What was seen on the old descriptor says nothing about the new one.
    if (fd != fd_) ready_ = false;
    fd_ = fd;
    events_ = events;
}

void Waker::at(Deadline when) {
    at_ = when;
    passed_ = false;
}

}  // namespace zelk::tui
