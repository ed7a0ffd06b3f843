/*
 * Spreads numbered pieces over worker threads and reports each on the calling thread, in the order
 * in which they end. Workers claim numbers from `next` and push them to `done`, both under one
 * mutex; the caller walks along `done`. If pieces end as 2, 0, 1, they are reported so.
 */
#include "engine/agent/calls/parallel.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "base/sync/thread.h"

namespace zelk::agent {

void side_by_side(size_t pieces, size_t threads, const std::function<void(size_t)>& work,
                  const std::function<void(size_t)>& finished) {
    std::mutex mutex;
    std::condition_variable changed;
    size_t next = 0;
    std::vector<size_t> done;
    done.reserve(pieces);

    auto take_pieces = [&] {
        std::unique_lock lock(mutex);
        while (next < pieces) {
            const size_t piece = next++;
            lock.unlock();
            work(piece);
            lock.lock();
            done.push_back(piece);
            changed.notify_one();
        }
    };
    std::vector<Thread> workers;
    workers.reserve(std::min(pieces, threads));
    while (workers.size() < std::min(pieces, threads)) {
        auto worker = Thread::start("tool", take_pieces);
        if (!worker) break;
        workers.push_back(std::move(*worker));
    }
    // Also the way for zero threads. If only some threads started, those take all the pieces.
    if (workers.empty()) take_pieces();

    for (size_t reported = 0; reported < pieces; ++reported) {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return reported < done.size(); });
        const size_t piece = done[reported];
        lock.unlock();
        finished(piece);
    }
}

}  // namespace zelk::agent
