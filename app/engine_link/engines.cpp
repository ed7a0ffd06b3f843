/*
 * Starts engine processes, hands them out as shared connections and ends them all when the program
 * stops. The state is shared with the connections' deleters, so it outlives the Engines object if
 * somebody still holds a connection. A process is counted before it starts and until its
 * connection is deleted, and stop_all waits for that count to reach zero. Once stopped is set, it
 * stays set and further starts are refused.
 */
#include "app/engine_link/engines.h"

#include <algorithm>
#include <condition_variable>
#include <vector>

#include "app/engine_link/initialize.h"
#include "app/engine_link/launch.h"
#include "base/files/home.h"
#include "base/sync/thread.h"

namespace zelk::app {

struct Engines::State {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::weak_ptr<EngineConnection>> live;
    size_t processes = 0;  // that were started and are not gone
    bool stopped = false;

    // The deletion comes before the lock, so a slow end doesn't hold up others, and the count
    // drops only afterwards. A start that failed passes null, which deletes nothing but takes its
    // count back.
    void end(EngineConnection* connection) {
        delete connection;
        std::lock_guard lock(mutex);
        --processes;
        changed.notify_all();
    }
};

Engines::Engines() : state_(std::make_shared<State>()) {}
Engines::~Engines() { stop_all(); }

Result<std::shared_ptr<EngineConnection>> Engines::start(const AppStore& store,
                                                         EngineConnection::Events events,
                                                         const Cancel& cancel) {
    {
        std::lock_guard lock(state_->mutex);
        if (state_->stopped) return fail("Cancelled");
        ++state_->processes;
    }
    Command command = engine_command(store, {"acp"});
    command.cwd = home_folder();
    auto started = EngineConnection::start(std::move(command), std::move(events));
    if (!started) {
        state_->end(nullptr);
        return std::unexpected(started.error());
    }
    // Whoever lets go last doesn't wait for the process to end, as a thread of its own deletes the
    // connection. If no thread can be had, it is deleted on the spot.
    std::shared_ptr<EngineConnection> connection(
        started->release(), [state = state_](EngineConnection* gone) {
            auto ending = Thread::start("engine-end", [state, gone] { state->end(gone); });
            if (ending)
                ending->detach();
            else
                state->end(gone);
        });
    {
        std::lock_guard lock(state_->mutex);
        std::erase_if(state_->live, [](const auto& weak) { return weak.expired(); });
        state_->live.push_back(connection);
        // stop_all may have run while the process was starting, and then it took the list before
        // this connection was in it. Returning here lets go of the connection, which ends it.
        if (state_->stopped) return fail("Cancelled");
    }
    TRY(initialize_engine(*connection, store, cancel));
    return connection;
}

void Engines::stop_all() {
    std::vector<std::weak_ptr<EngineConnection>> live;
    {
        std::lock_guard lock(state_->mutex);
        state_->stopped = true;
        live.swap(state_->live);
    }
    std::vector<Thread> threads;
    for (const auto& weak : live) {
        auto connection = weak.lock();
        if (!connection) continue;
        auto thread = Thread::start("engine-stop", [connection] { connection->shut_down(); });
        if (thread) threads.push_back(*std::move(thread));
    }
    threads.clear();
    // Those that somebody let go of are ended by their own threads; the rest belongs to who still holds it.
    std::unique_lock lock(state_->mutex);
    // The wait is limited because a connection that somebody still holds keeps the count above
    // zero.
    state_->changed.wait_for(lock, std::chrono::seconds(2), [&] { return state_->processes == 0; });
}

}  // namespace zelk::app
