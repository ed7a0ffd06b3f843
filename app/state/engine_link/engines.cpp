/*
 * Starts engine processes and sees to their end without holding up whoever lets go of them. Each
 * connection gets a deleter that passes it to a thread of its own, and a shared count tells how
 * many are still ending. start, stop_all and wait_for_endings meet in one State under one mutex.
 * Once stop_all has run, start gives no connection any more.
 */
#include "app/state/engine_link/engines.h"

#include <algorithm>
#include <condition_variable>
#include <vector>

#include "app/state/engine_link/initialize.h"
#include "background/engine/launch.h"
#include "base/files/home.h"
#include "base/sync/thread.h"

namespace zelk::app {

namespace {
// Bounds the wait for endings, also the one in the destructor.
constexpr auto kLongestEnd = std::chrono::milliseconds(2000);
}

// Each deleter shares this, so it outlives Engines when a connection is let go of later.
struct Engines::State {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::weak_ptr<background::EngineConnection>> live;
    size_t ending = 0;
    bool stopped = false;

    // What becomes of a connection that nobody holds any more.
    static void end(const std::shared_ptr<State>& state, background::EngineConnection* gone) {
        {
            // Counted before the thread starts, so that a wait begun right after the release
            // already sees this ending.
            std::lock_guard lock(state->mutex);
            ++state->ending;
        }
        auto end = [state, gone] {
            // Done outside the lock, as ending a process may take a while.
            delete gone;
            std::lock_guard lock(state->mutex);
            --state->ending;
            state->changed.notify_all();
        };
        auto thread = Thread::start("engine-end", end);
        if (thread)
            thread->detach();
        else
            end();
    }
};

Engines::Engines() : state_(std::make_shared<State>()) {}
Engines::~Engines() { stop_all(); }

Result<std::shared_ptr<background::EngineConnection>> Engines::start(
    const background::AppStore& store, const std::string& folder, background::EngineConnection::Events events,
    const Cancel& cancel) {
    {
        std::lock_guard lock(state_->mutex);
        if (state_->stopped) return fail("Cancelled");
    }
    Command command = background::engine_command(store, {"acp"});
    command.cwd = home_folder();
    auto started = background::EngineConnection::start(std::move(command), std::move(events));
    if (!started) return std::unexpected(started.error());
    std::shared_ptr<background::EngineConnection> connection(
        started->release(),
        [state = state_](background::EngineConnection* gone) { State::end(state, gone); });
    {
        std::lock_guard lock(state_->mutex);
        std::erase_if(state_->live, [](const auto& weak) { return weak.expired(); });
        state_->live.push_back(connection);
        // stop_all may have run while the process started, and then it missed this connection. The
        // lock is released before the connection is, whose deleter takes the same mutex.
        if (state_->stopped) return fail("Cancelled");
    }
    TRY(initialize_engine(*connection, store, folder, cancel));
    return connection;
}

void Engines::wait_for_endings(const Cancel& cancel) {
    std::unique_lock lock(state_->mutex);
    (void)wait_until(lock, state_->changed, Deadline::in(kLongestEnd), cancel,
                     [&] { return state_->ending == 0; });
}

void Engines::stop_all() {
    std::vector<std::weak_ptr<background::EngineConnection>> live;
    {
        std::lock_guard lock(state_->mutex);
        state_->stopped = true;
        // Taken out under the lock and worked through without it, because the deleters need the
        // mutex.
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
    wait_for_endings(Cancel::never());
}

}  // namespace zelk::app
