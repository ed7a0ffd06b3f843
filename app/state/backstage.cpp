#include "app/state/backstage.h"

#include <utility>

namespace zelk::app {

// One drawing follows one batch, however fast an engine speaks.
constexpr size_t kMostActsAtOnce = 64;

void StageDoor::push(Act act) {
    {
        std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(act));
        if (std::exchange(posted_, true)) return;
    }
    post_([self = shared_from_this()] { self->run_some(); });
}

void StageDoor::run_some() {
    std::deque<Act> acts;
    {
        std::lock_guard lock(mutex_);
        if (waiting_.size() <= kMostActsAtOnce) {
            acts.swap(waiting_);
        } else {
            auto end = waiting_.begin() + kMostActsAtOnce;
            std::move(waiting_.begin(), end, std::back_inserter(acts));
            waiting_.erase(waiting_.begin(), end);
        }
    }
    for (Act& act : acts)
        if (app_) act(*app_);
    bool more;
    {
        std::lock_guard lock(mutex_);
        more = posted_ = !waiting_.empty();
    }
    if (app_) redraw_();
    if (more) post_([self = shared_from_this()] { self->run_some(); });
}

Backstage::Backstage(App& app, AppStore& store_, WindowHost host_)
    : store(store_), host(std::move(host_)), door(std::make_shared<StageDoor>(app, host)) {}

Backstage::~Backstage() {
    door->close();
    stop_.request();
    jobs_.clear();  // waits for them
}

void Backstage::start(std::move_only_function<void()> work) {
    jobs_.remove_if([](const Job& job) { return job.over.load(); });
    Job& job = jobs_.emplace_back();
    auto shared = std::make_shared<std::move_only_function<void()>>(std::move(work));
    auto thread = Thread::start("app-job", [&job, shared] {
        (*shared)();
        *shared = nullptr;  // what it holds goes before anyone counts it as over
        job.over = true;
    });
    if (thread)
        job.thread = *std::move(thread);
    else
        (*shared)(), job.over = true;  // slow, but done
}

}  // namespace zelk::app
