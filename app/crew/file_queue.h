#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

#include "app/parts/main_window.h"
#include "base/sync/thread.h"

namespace zelk::app {

// Reads and changes the crew's files beside the UI thread, in the order in which that was asked for. What was
// asked for is done before this goes.
class CrewFileQueue {
public:
    using Then = std::function<void(MainWindow&, Cx&)>;  // on the UI thread; may be empty

    CrewFileQueue() = default;
    ~CrewFileQueue();
    void add(const Cx& cx, std::function<Then()> work);

private:
    void run();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::function<void()>> waiting_;
    bool ends_ = false;
    Thread thread_;  // from the first work on
};

}  // namespace zelk::app
