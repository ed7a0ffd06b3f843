#include "engine/tui/app/jobs.h"

#include <sys/eventfd.h>

#include <utility>

namespace zelk::tui {

Jobs::Jobs() : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

Jobs::~Jobs() {
    cancel_.request();
    for (Job& job : jobs_) job.thread.join();
}

Result<void> Jobs::start(const char* name, std::function<Done(const Cancel&)> work) {
    std::lock_guard lock(mutex_);
    Job& job = jobs_.emplace_back();
    auto thread = Thread::start(name, [this, &job, work = std::move(work)] {
        Done done = work(cancel_);
        std::lock_guard ended(mutex_);
        job.done = std::move(done);
        job.ended = true;
        eventfd_write(wake_.get(), 1);
    });
    if (!thread) {
        jobs_.pop_back();
        return std::unexpected(thread.error());
    }
    job.thread = std::move(*thread);
    return {};
}

void Jobs::finish() {
    eventfd_t count;
    eventfd_read(wake_.get(), &count);
    std::list<Job> ended;
    {
        std::lock_guard lock(mutex_);
        for (auto job = jobs_.begin(); job != jobs_.end();) {
            auto next = std::next(job);
            if (job->ended) ended.splice(ended.end(), jobs_, job);
            job = next;
        }
    }
    for (Job& job : ended) {
        job.thread.join();
        if (job.done) job.done();
    }
}

}  // namespace zelk::tui
