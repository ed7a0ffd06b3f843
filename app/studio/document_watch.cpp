/*
 * Lets many listeners share one thread that waits for file changes, gathers them until the files
 * are still and posts the paths to the window thread, where the listeners are called. `files` is
 * used from both threads under the mutex. The listeners have no lock, so watching and dropping a
 * subscription belong on the window thread. Where no file watch can be opened, no thread starts
 * and listeners are kept but not called.
 */
#include "app/studio/document_watch.h"

#include <poll.h>

#include <algorithm>
#include <list>
#include <mutex>
#include <set>

#include "app/studio/read_document.h"
#include "base/files/watch.h"
#include "base/sync/cancel.h"
#include "base/sync/thread.h"
#include "ui/state/task.h"

namespace zelk::app {
namespace {

using namespace std::chrono_literals;

constexpr auto kStill = 50ms, kAtLatest = 800ms;

struct Listener {
    std::string path;
    std::function<void()> changed;
};

}  // namespace

struct DocumentWatch::State {
    std::mutex mutex;  // of `files`: paths come while the thread reads
    std::optional<FileWatch> files;
    Cancel stop;
    Thread thread;
    std::list<Listener> listeners;  // of the window thread

    // A change to the -wal file counts as one to the database, since SQLite in that mode writes
    // there first.
    void tell(const std::set<std::string>& paths) {
        std::vector<std::function<void()>> told;  // who hears of it may come and go meanwhile
        for (const Listener& each : listeners)
            if (paths.contains(each.path) || paths.contains(each.path + "-wal")) told.push_back(each.changed);
        for (const auto& each : told) each();
    }
    void take(std::set<std::string>& paths) {
        const std::lock_guard lock(mutex);
        for (std::string& path : files->changed()) paths.insert(std::move(path));
    }
    void watch_all(const std::weak_ptr<State>& self, int fd) {
        while (wait_for_fd(fd, POLLIN, Deadline(), stop)) {
            std::set<std::string> paths;
            take(paths);
            if (paths.empty()) continue;
            // Each change grants another 50 ms, but not past `latest`: a file written every 30 ms
            // would otherwise hold the news back as long as the writing goes on.
            const Deadline latest = Deadline::in(kAtLatest);
            while (wait_for_fd(fd, POLLIN, Deadline::in(kStill).or_earlier(latest), stop)) take(paths);
            if (stop.requested()) return;
            // The post carries a weak pointer, so one that arrives after the state is gone does
            // nothing.
            ui::post([self, paths = std::move(paths)] {
                if (const auto state = self.lock()) state->tell(paths);
            });
        }
    }
    // The paths that belong to a document.
    template <typename F>
    void each_file(const std::string& path, F f) {
        const std::lock_guard lock(mutex);
        if (!files) return;
        f(path);
        if (is_sqlite_path(path)) f(path + "-wal");
    }
};

DocumentWatch::DocumentWatch() : state_(std::make_shared<State>()) {
    auto files = FileWatch::open();
    if (!files) return;
    state_->files = *std::move(files);
    // The thread is joined before the state goes.
    auto thread = Thread::start("document-watch", [state = state_.get(), self = std::weak_ptr(state_),
                                                   fd = state_->files->fd()] { state->watch_all(self, fd); });
    if (thread) state_->thread = *std::move(thread);
}

DocumentWatch::~DocumentWatch() {
    state_->stop.request();
    state_->thread.join();
}

ui::Subscription DocumentWatch::watch(const std::string& path, std::function<void()> changed) {
    const auto place = state_->listeners.insert(state_->listeners.end(), {path, std::move(changed)});
    state_->each_file(path, [&](const std::string& file) { state_->files->add(file); });
    // A shared_ptr runs its deleter for a null pointer too, so this one serves only to notice the
    // end of the subscription. It holds the state, which can thus outlive the DocumentWatch.
    return ui::Subscription(std::shared_ptr<void>(nullptr, [state = state_, place](void*) {
        // The path is taken out before erase destroys the listener. Of two listeners on one path
        // the first to go leaves the file watched, the second removes it.
        const std::string gone = std::move(place->path);
        state->listeners.erase(place);
        const auto same = std::ranges::find(state->listeners, gone, &Listener::path);
        if (same != state->listeners.end()) return;
        state->each_file(gone, [&](const std::string& file) { state->files->remove(file); });
    }));
}

}  // namespace zelk::app
