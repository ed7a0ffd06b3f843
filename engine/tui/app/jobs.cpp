/*
 * Runs work on threads that the Loop keeps, and posts the answers back to its thread. A piece of
 * work and its posts share an Owner; stop() marks that one and puts a fresh one in its place, so
 * late answers find `stopped` set and are dropped.
 */
#include "engine/tui/app/jobs.h"

#include <utility>

#include "engine/tui/app/loop.h"

namespace zelk::tui {

// All but `loop` and `cancel` belongs to the loop's thread.
struct Jobs::Owner {
    Loop& loop;
    Cancel cancel;
    size_t running{};
    bool stopped{};
};

Jobs::Running::operator const Cancel&() const { return owner_->cancel; }

void Jobs::Running::tell(Done done) const {
    owner_->loop.post([owner = owner_, done = std::move(done)] {
        if (!owner->stopped) done();
    });
}

Jobs::Jobs(Loop& loop) : owner_(new Owner{.loop = loop, .cancel = {}}) {}

Result<void> Jobs::start(const char* name, std::function<Done(const Running&)> work) {
    std::list<Thread>& threads = owner_->loop.threads_;
    // The entry comes before the thread, since the work takes its iterator along. The post that
    // erases it runs on the loop's thread, so not before start() has filled the entry and counted
    // the job.
    const auto thread = threads.emplace(threads.end());
    auto started = Thread::start(name, [running = Running(owner_), &threads, thread, work = std::move(work)] {
        Done done = work(running);
        running.owner_->loop.post([owner = running.owner_, &threads, thread, done = std::move(done)] {
            threads.erase(thread);
            --owner->running;
            if (done && !owner->stopped) done();
        });
    });
    if (!started) {
        threads.erase(thread);
        return std::unexpected(started.error());
    }
    *thread = std::move(*started);
    ++owner_->running;
    return {};
}

void Jobs::stop() {
    owner_->cancel.request();
    owner_->stopped = true;
    // running() answers false from here on, even while the old work goes on.
    owner_.reset(new Owner{.loop = owner_->loop, .cancel = {}});
}

bool Jobs::running() const { return owner_->running > 0; }

}  // namespace zelk::tui
