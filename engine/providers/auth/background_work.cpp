/*
 * Runs jobs on detached threads and, at the end of the process, waits a bounded time for them.
 * Each job stands in one list under one mutex from before its thread starts until its work is done
 * and released. Its own thread takes it out and signals, and the waiting end cancels those whose
 * grace is over.
 */
#include "engine/providers/auth/background_work.h"

#include <condition_variable>
#include <list>
#include <mutex>

#include "base/sync/thread.h"
#include "base/trace/trace.h"
#include "engine/providers/auth/sign_out.h"

namespace zelk::providers {
namespace {

constexpr int64_t kLongestEndMs = 6000;

struct Piece {
    int64_t grace_ms{};
    Cancel cancel;
};

// Never destroyed: a piece may end after main().
struct Pieces {
    std::mutex mutex;
    std::condition_variable ended;
    std::list<Piece> running;
};
Pieces& pieces() {
    static Pieces& all = *new Pieces;
    return all;
}

}  // namespace

void run_beside(const char* name, int64_t grace_ms, std::function<void(const Cancel&)> work) {
    Pieces& all = pieces();
    // A list iterator outlives other insertions and erasures, and only the job itself erases its
    // piece, so the work may use its cancel without the lock.
    std::list<Piece>::iterator piece;
    {
        std::lock_guard lock(all.mutex);
        piece = all.running.insert(all.running.end(), Piece{.grace_ms = grace_ms, .cancel = {}});
    }
    auto run = [&all, piece, work = std::move(work)]() mutable {
        work(piece->cancel);
        work = nullptr;  // what it holds goes before anybody believes that it has ended
        std::lock_guard lock(all.mutex);
        all.running.erase(piece);
        all.ended.notify_all();
    };
    auto thread = Thread::start(name, run);
    if (thread) return thread->detach();
    // Without a thread the job runs right here, and the caller waits until it is done.
    trace("auth", "{} runs where it was asked for: {}", name, thread.error().name);
    run();
}

void finish_sign_in_work() {
    Pieces& all = pieces();
    const auto started = Deadline::Clock::now();
    // Who was cancelled ends at once, unless he waits for the lock of a process that stands still.
    const Deadline last(started + std::chrono::milliseconds(kLongestEndMs));
    std::unique_lock lock(all.mutex);
    // Graces of 1000 and 3000 ms wake this at 1000, at 3000, then at 6000 at the latest; a piece
    // already cancelled sets no deadline of its own.
    while (!all.running.empty() && !last.passed()) {
        Deadline next = last;
        for (Piece& piece : all.running) {
            Deadline end(started + std::chrono::milliseconds(piece.grace_ms));
            if (!end.passed()) {
                next = next.or_earlier(end);
            } else if (!piece.cancel.requested()) {
                trace("auth", "the process ends before its sign-in work");
                piece.cancel.request();
            }
        }
        const size_t before = all.running.size();
        (void)wait_until(lock, all.ended, next, Cancel::never(),
                         [&] { return all.running.size() != before; });
    }
}

}  // namespace zelk::providers
