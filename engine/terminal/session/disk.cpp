/*
 * Writes terminals' records, events and checkpoints on a thread of its own, so that callers of
 * save() don't wait for the disk. save() merges what comes for one terminal into a single waiting
 * group, run() takes all groups at once after a short pause, and write() stores each in an order
 * that keeps the record true. The mutex guards the waiting groups and the counters, and is let go
 * while files are written.
 */
#include "engine/terminal/session/disk.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <utility>

#include "base/files/file.h"
#include "base/trace/trace.h"
#include "engine/terminal/session/checkpoint.h"

namespace zelk::terminal {
namespace {

// Milliseconds in which further saves can join the same round.
constexpr int64_t kPause = 50;

}  // namespace

Disk::~Disk() {
    {
        std::lock_guard lock(mutex_);
        // Ends the pause at once. run() still writes what waits and returns only when nothing is
        // left.
        closing_ = true;
        changed_.notify_all();
    }
    thread_.join();
}

void Disk::save(Group group, bool soon) {
    std::lock_guard lock(mutex_);
    if (!thread_.running()) {
        auto thread = Thread::start("terminal-disk", [this] { run(); });
        if (!thread) return trace("terminal_host", "records aren't written: {}", thread.error().name);
        thread_ = *std::move(thread);
    }
    const bool is_first = waiting_.empty();  // the thread sleeps; else it waits for its time already
    // Only the first save sets the time. If each did, a steady stream of output would put off the
    // writing for ever.
    if (is_first) due_ = Deadline::in_ms(kPause);
    Group& last = waiting_[group.record->session_id];
    // The newest record replaces the one before, while events add up and an earlier checkpoint
    // stays unless a new one comes.
    last.record = std::move(group.record);
    // The same one comes with each piece of output: a program that prints on and on must not take all places.
    for (Journal::File& file : group.unsynced)
        if (std::ranges::find(last.unsynced, file) == last.unsynced.end())
            last.unsynced.push_back(std::move(file));
    if (!group.checkpoint.empty()) last.checkpoint = std::move(group.checkpoint);
    std::ranges::move(group.events, std::back_inserter(last.events));
    if (soon) due_ = Deadline::in_ms(0);
    if (is_first || soon) changed_.notify_all();
}

void Disk::settle() {
    std::unique_lock lock(mutex_);
    if (!thread_.running()) return;
    due_ = Deadline::in_ms(0);
    changed_.notify_all();
    // Not until nothing waits: a program that prints on and on saves again and again.
    const uint64_t last = written_ + (writing_ ? 1 : 0) + (waiting_.empty() ? 0 : 1);
    changed_.wait(lock, [&] { return written_ >= last; });
}

void Disk::run() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return closing_ || !waiting_.empty(); });
        // Waking with nothing to write means closing_, by the condition above.
        if (waiting_.empty()) return;
        while (!closing_ && !due_.passed()) changed_.wait_until(lock, due_.at());
        auto groups = std::exchange(waiting_, {});
        writing_ = true;
        lock.unlock();
        for (const auto& [id, group] : groups) write(group);
        // Emptied before the lock is taken again, so that callers of save() don't wait while the
        // groups are destroyed.
        groups.clear();
        lock.lock();
        writing_ = false;
        ++written_;
        changed_.notify_all();
    }
}

// A record never tells of what isn't there; what it tells no more of goes afterwards.
void Disk::write(const Group& group) {
    const TerminalRecord& record = *group.record;
    const std::string& id = record.session_id;
    for (const Journal::File& file : group.unsynced)
        if (::fdatasync(file->get()) != 0) trace("terminal_host", "{}: output isn't synced: {}", id, errno);
    for (const TerminalEvent& event : group.events)
        if (auto told = write_event(state_, id, event); !told)
            trace("terminal_host", "{}: an event isn't written: {}", id, told.error().name);
    Files& files = files_[id];
    const uint64_t generation = record.checkpoint_generation;
    Result<void> saved;
    if (generation && !group.checkpoint.empty())
        saved = replace_file(state_, checkpoint_name(id, generation), group.checkpoint);
    if (saved) {
        saved = write_record(state_, record);
    } else {
        // The checkpoint couldn't be stored, so the record is saved without it rather than naming
        // a file that isn't there.
        TerminalRecord without = record;
        forget_screen(without, NoScreen::missing);
        saved = write_record(state_, without);
    }
    // Nothing is removed after a failure: the record still on disk may name those files.
    if (!saved) return trace("terminal_host", "{}: its record isn't written: {}", id, saved.error().name);
    // files.journal is the last segment already dealt with: from 1, with cleanup through 3, it
    // removes 2 and 3.
    for (; files.journal < record.journal_cleanup_through; ++files.journal)
        (void)state_.remove_file(journal_name(id, files.journal + 1));
    if (const uint64_t before = std::exchange(files.checkpoint, generation); before && before != generation)
        (void)state_.remove_file(checkpoint_name(id, before));
    const uint64_t size = record.journal_payload_bytes + record.checkpoint_payload_bytes;
    // Only the change is reported: 140 bytes after 100 adds 40.
    budget_.add(static_cast<int64_t>(size) - static_cast<int64_t>(std::exchange(files.size, size)));
    tight_ = budget_.is_tight();
    if (!is_live(record.lifecycle)) files_.erase(id);
}

}  // namespace zelk::terminal
