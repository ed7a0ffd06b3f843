/*
 * Runs jobs one at a time on a thread that is started with the first job, and posts what a job
 * returns to the UI thread.
 */
#include "app/crew/file_queue.h"

#include <utility>

#include "ui/state/task.h"

namespace zelk::app {

CrewFileQueue::~CrewFileQueue() {
    {
        const std::lock_guard lock(mutex_);
        ends_ = true;
    }
    changed_.notify_all();
}

void CrewFileQueue::add(const Cx& cx, std::function<Then()> work) {
    std::function<void()> job = [work = std::move(work), self = cx.weak()] {
        if (Then then = work()) ui::post([self, then = std::move(then)] { self.update(then); });
    };
    std::unique_lock lock(mutex_);
    if (!thread_.running()) {
        auto thread = Thread::start("crew files", [this] { run(); });
        if (!thread) {  // no threads are left: better late than never
            // The job may take long or call add() itself, so it runs without the lock here too.
            lock.unlock();
            return job();
        }
        thread_ = *std::move(thread);
    }
    waiting_.push_back(std::move(job));
    changed_.notify_all();
}

void CrewFileQueue::run() {
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [&] { return ends_ || !waiting_.empty(); });
        // Ending alone doesn't stop the loop: what still waits is done first.
        if (waiting_.empty()) return;
        const std::function<void()> job = std::exchange(waiting_.front(), {});
        waiting_.pop_front();
        // add() can queue more while the job runs.
        lock.unlock();
        job();
        lock.lock();
    }
}

}  // namespace zelk::app
