#pragma once
#include <mutex>
#include <utility>
#include <vector>

#include "base/files/fd.h"
#include "engine/agent/events.h"

namespace zelk::tui {

// What agents do, on its way to the loop: it takes the events when fd() is readable. Any thread.
class EventQueue {
public:
    EventQueue();
    int fd() const { return wake_.get(); }
    void wake() const;
    void push(const agent::SessionEvent& event);
    std::vector<agent::SessionEvent> take();  // the first of them, where a command floods

private:
    Fd wake_;
    std::mutex mutex_;
    std::vector<agent::SessionEvent> events_;
};

}  // namespace zelk::tui
