#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <utility>

#include "base/sync/deadline.h"

namespace zelk::extensions::mcp {

// Work for a thread that owns some state, from others that may not touch it. Nothing is ever dropped.
class Inbox {
public:
    using Task = std::move_only_function<void()>;

    void post(Task task) {  // any thread
        {
            std::lock_guard lock(mutex_);
            tasks_.push_back(std::move(task));
        }
        changed_.notify_one();
    }

    // Waits for work or the deadline, and does all that there is.
    void run(Deadline until) {
        std::deque<Task> tasks;
        {
            std::unique_lock lock(mutex_);
            auto there = [&] { return !tasks_.empty(); };
            if (until.never()) {
                changed_.wait(lock, there);
            } else {
                changed_.wait_until(lock, until.at(), there);
            }
            tasks.swap(tasks_);
        }
        for (Task& task : tasks) task();
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Task> tasks_;
};

}  // namespace zelk::extensions::mcp
