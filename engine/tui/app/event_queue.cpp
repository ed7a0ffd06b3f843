#include "engine/tui/app/event_queue.h"

#include <sys/eventfd.h>

namespace zelk::tui {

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
    eventfd_read(wake_.get(), &count);
    std::lock_guard lock(mutex_);
    return std::exchange(events_, {});
}

}  // namespace zelk::tui
