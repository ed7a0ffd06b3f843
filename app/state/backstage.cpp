/*
 * Brings results from other threads to the state on the UI thread. Engine callbacks, jobs and the
 * store watcher push acts into the door, which posts one run, takes the acts out in batches and
 * then asks for a redraw. At the end the door closes before the jobs are waited for, so what they
 * still push is dropped.
 */
#include "app/state/backstage.h"

#include <poll.h>

#include <utility>

#include "app/state/engine_events.h"
#include "app/state/sent_pictures.h"
#include "base/files/home.h"
#include "base/files/watch.h"

namespace zelk::app {

// One drawing follows one batch, however fast an engine speaks: so many acts, or more in a short time, as
// when a long conversation is opened.
constexpr size_t kActsAtOnce = 64;
// Looked at between batches, not between acts: a first batch that takes 20 ms still runs to its
// end, and the rest waits for the next post.
constexpr int64_t kMostMsAtOnce = 8;

constexpr auto kStoreRests = std::chrono::milliseconds(50);

void StageDoor::push(Act act) {
    {
        std::lock_guard lock(mutex_);
        if (closed_) return;
        waiting_.push_back(std::move(act));
        // A run that is already posted will take this act too, so a burst of pushes posts once.
        if (std::exchange(posted_, true)) return;
    }
    post_([self = shared_from_this()] { self->run_some(); });
}

void StageDoor::close() {
    app_ = nullptr;
    // Declared before the lock, so the acts are destroyed after the mutex is free: a destructor
    // that pushed here would otherwise wait for it forever.
    std::deque<Act> dropped;
    std::lock_guard lock(mutex_);
    closed_ = true;
    dropped.swap(waiting_);
}

void StageDoor::run_some() {
    const int64_t until = monotonic_ms() + kMostMsAtOnce;
    bool more = true;
    for (bool first = true; more && (first || monotonic_ms() < until); first = false) {
        std::vector<Act> acts;
        {
            std::lock_guard lock(mutex_);
            auto end = waiting_.begin() + static_cast<ptrdiff_t>(std::min(waiting_.size(), kActsAtOnce));
            acts.assign(std::move_iterator(waiting_.begin()), std::move_iterator(end));
            waiting_.erase(waiting_.begin(), end);
        }
        for (Act& act : acts)
            if (app_) act(*app_);
        std::lock_guard lock(mutex_);
        // Settled under the mutex that push takes: an act that comes now is either seen here or
        // finds posted_ false and posts anew.
        more = posted_ = !waiting_.empty();
    }
    if (app_) redraw_();
    if (more) post_([self = shared_from_this()] { self->run_some(); });
}

Backstage::Backstage(App& app, background::AppStore& store_, WindowHost host_)
    : store(store_), host(std::move(host_)), door(std::make_shared<StageDoor>(app, host)) {}

Backstage::~Backstage() {
    door->close();
    // Must precede the wait below, or work that waits on the token would not end. It ends the
    // watcher's wait too.
    stop_.request();
    jobs_.clear();  // waits for them
    store_watch_ = {};
}

background::EngineConnection::Events Backstage::events() const {
    // Holds the door and not this, so the callback may outlive Backstage: a closed door just drops
    // the act.
    return [door = door](background::EngineConnection& from, background::EngineEvent event) {
        if (event.kind == background::EngineEvent::Kind::notification)
            keep_sent_picture(event.message.root());  // before it is shown
        door->push([id = from.id(), event = std::move(event)](App& app) mutable {
            handle_engine_event(app, id, std::move(event));
        });
    };
}

void Backstage::when_store_changes(void (*show)(App&)) {
    auto watch = FileWatch::open();
    if (!watch || store.changing_file().empty()) return;
    watch->add(store.changing_file());
    for (const char* shared : {"settings.json", "keys.json"}) watch->add(state_path(shared));
    const std::string tides = state_path("monitors/tides.json");
    watch->add(tides);
    auto look = [this, show, tides, watch = std::make_shared<FileWatch>(*std::move(watch))] {
        while (wait_for_fd(watch->fd(), POLLIN, Deadline(), stop_)) {
            bool stored = false, shared = false, planned = false;
            auto take = [&] {
                for (const std::string& path : watch->changed())
                    (path == store.changing_file() ? stored : path == tides ? planned : shared) = true;
            };
            take();
            // A change can be read only a moment after its bytes came to the file.
            while ((stored || shared) && wait_for_fd(watch->fd(), POLLIN, Deadline::in(kStoreRests), stop_))
                take();
            if (stop_.requested()) break;
            if (planned) tides_server.ensure(store);
            // refresh is asked even when just a shared file changed; for the store's own file its
            // answer decides whether show runs.
            if ((stored || shared) && (store.refresh() || shared)) door->push(show);
        }
    };
    if (auto thread = Thread::start("store-watch", std::move(look))) store_watch_ = *std::move(thread);
}

void Backstage::start(std::move_only_function<void()> work) {
    // Jobs that are over stay until here. The list keeps each Job at its address, to which its
    // thread holds a reference.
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
