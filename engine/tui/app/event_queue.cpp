/*
 * Hands events from other threads to the loop through a locked vector, with an eventfd that makes
 * the loop's poll return.
 */
#include "engine/tui/app/event_queue.h"

#include <sys/eventfd.h>

#include <iterator>

namespace zelk::tui {
namespace {

constexpr size_t kMostOutput = 2 << 20;  // between two looks at the keys

}  // namespace

EventQueue::EventQueue() : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void EventQueue::wake() const { eventfd_write(wake_.get(), 1); }

void EventQueue::push(const agent::SessionEvent& event) {
    {
        std::lock_guard lock(mutex_);
        events_.push_back(event);
        if (events_.size() > 1) return;  // the loop knows already
    }
    wake();
}

std::vector<agent::SessionEvent> EventQueue::take() {
    eventfd_t count;
    // Must come before the events are taken. The other way round, a push in between would have its
    // wake read away, and its event would lie there unnoticed.
    eventfd_read(wake_.get(), &count);
    std::lock_guard lock(mutex_);
    auto end = events_.begin();
    // Only command output counts. Of three outputs of 1 MiB, two are taken; the third stays, and
    // the wake below announces it, since later pushes stay silent while the queue isn't empty.
    for (size_t bytes = 0; end != events_.end() && bytes < kMostOutput; ++end)
        if (const auto* output = std::get_if<agent::CommandOutput>(&*end)) bytes += output->bytes.size();
    if (end == events_.end()) return std::exchange(events_, {});
    std::vector<agent::SessionEvent> first(std::make_move_iterator(events_.begin()),
                                           std::make_move_iterator(end));
    events_.erase(events_.begin(), end);
    wake();
    return first;
}

}  // namespace zelk::tui
