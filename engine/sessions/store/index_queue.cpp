/*
 * Passes waiting index lines to write_to_index on a thread that is started on demand and ends when
 * nothing is left or the lock stays taken. mutex_ guards the shared state but is released during a
 * write, so lines can be added meanwhile. patience_ outlasts the thread: after a Busy end the next
 * one starts with the same deadline.
 */
#include "engine/sessions/store/index_queue.h"

#include <utility>

#include "base/trace/trace.h"
#include "engine/sessions/store/index.h"

namespace zelk::sessions {
namespace {

constexpr int64_t kPatienceMs = 100;

int64_t index_size(SessionStore& store) {
    auto root = store.root();
    auto status = root ? (*root)->status("index.jsonl") : std::unexpected(root.error());
    return status ? status->st_size : 0;
}

}  // namespace

IndexQueue::~IndexQueue() {
    settle();
    // Ends a try that settle no longer waited for.
    cancel_.request();
}

void IndexQueue::add(std::vector<IndexRecord> records) {
    std::lock_guard lock(mutex_);
    for (IndexRecord& record : records) waiting_.push_back(std::move(record));
    start();
}

void IndexQueue::repair() {
    std::lock_guard lock(mutex_);
    repair_ = true;
    start();
}

void IndexQueue::start() {
    if (working_) return;
    // Joining under the lock can't block for long: once working_ is false, the old thread needs
    // the lock no more.
    thread_.join();
    auto started = Thread::start("index", [this] { work(); });
    working_ = started.has_value();
    if (started)
        thread_ = *std::move(started);
    else
        waiting_.clear();
}

std::vector<IndexRecord> IndexQueue::unwritten() {
    std::lock_guard lock(mutex_);
    return waiting_;
}

void IndexQueue::settle() {
    {
        std::lock_guard lock(mutex_);
        if (!waiting_.empty()) start();
    }
    // While others write it is worth waiting for one's turn.
    for (int64_t size = -1, now = index_size(store_); now != size; now = index_size(store_)) {
        size = now;
        std::unique_lock lock(mutex_);
        auto written = wait_until(lock, changed_, Deadline::in_ms(kPatienceMs), Cancel::never(),
                                  [&] { return !working_; });
        if (written) return thread_.join();
    }
}

void IndexQueue::work() {
    std::unique_lock lock(mutex_);
    while (!waiting_.empty() || repair_) {
        // A copy, so that unwritten() still shows these lines during the write. New ones go behind
        // them, which lets the erase below count from the front.
        const std::vector<IndexRecord> records = waiting_;
        const bool repair = repair_;
        if (patience_.never()) patience_ = Deadline::in_ms(kPatienceMs);
        lock.unlock();
        const int64_t size = index_size(store_);
        auto written = write_to_index(store_, records, repair, patience_, cancel_);
        const bool others_write = !written && index_size(store_) != size;
        if (!written)
            trace("session", "index: {} lines not written: {}", records.size(), written.error().name);
        lock.lock();
        if (written || others_write) patience_ = {};
        if (!written && written.error() == "Busy") {
            if (others_write) continue;
            break;  // until there is more to tell
        }
        // Errors other than Busy get here too, and their lines are dropped rather than tried
        // again.
        waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<ptrdiff_t>(records.size()));
        if (repair) repair_ = false;
    }
    working_ = false;
    changed_.notify_all();
}

}  // namespace zelk::sessions
