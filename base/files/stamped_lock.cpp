/*
 * Takes a file lock and keeps in the locked file the time of the holder's last sign of life. A
 * waiter tries the lock again and again, and between tries reads that stamp without having the
 * lock; it gives up when neither its own start nor the stamp is recent enough. All processes
 * compare the same monotonic clock, so the stamps need no conversion.
 */
#include "base/files/stamped_lock.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include "base/sync/deadline.h"
#include "base/test_switches.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

// Eight bytes at the start of the file, little-endian; a lock file that was never stamped is shorter.
std::optional<int64_t> read_stamp(const Folder& folder, std::string_view name) {
    auto file = folder.file(name, O_RDONLY);
    int64_t stamp;
    if (!file || ::pread(file->get(), &stamp, sizeof stamp, 0) != sizeof stamp) return {};
    return stamp;
}

// Lets a test see that somebody waits.
void show_contention(const Folder& folder) {
    if (test_switch(TestSwitch::show_lock_wait) != "1") return;
    auto file = folder.file("auth-lock-contention", O_WRONLY | O_CREAT | O_TRUNC);
    if (file) (void)write_all(file->get(), "contended\n");
}

}  // namespace

Result<StampedLock> StampedLock::take(const Folder& folder, std::string_view name, int64_t limit_ms,
                                      std::string scope, std::string label, const Cancel& cancel) {
    int64_t started = monotonic_ms();
    for (bool first = true;; first = false) {
        // The first try doesn't wait, so a free lock costs nothing and a busy one is noticed at
        // once. Later ones wait up to 10 ms, which sets how often the stamp is looked at.
        auto lock = FileLock::take(folder, name, Deadline::in_ms(first ? 0 : 10), cancel);
        if (lock) {
            StampedLock taken(std::move(*lock), std::move(scope), std::move(label));
            taken.stamp();
            trace(taken.scope_, "{} lock taken stamp={} started={}", taken.label_, taken.stamped_ms_,
                  started);
            return taken;
        }
        if (lock.error() != "LockBusy") return std::unexpected(std::move(lock).error());
        int64_t now = monotonic_ms();  // before the stamp is read: a holder may renew it at this moment
        auto stamp = read_stamp(folder, name);
        // The clock begins anew with the machine, so a stamp ahead of it is left from an earlier
        // run. It is asked again rather than taken from `now`, since a stamp renewed after that
        // would look like one from the future.
        bool from_this_start = stamp && *stamp <= monotonic_ms();  // of the machine
        int64_t since = from_this_start ? std::max(started, *stamp) : started;
        // With a start at 1000, a stamp of 4000 and a limit of 5000, it waits on at 7000 and gives
        // up at 9000.
        if (now - since >= limit_ms) {
            trace(scope, "{} lock given up stamp={} started={} at={}", label,
                  stamp ? std::to_string(*stamp) : "null", started, now);
            return fail("LockBusy");
        }
        if (first) {
            trace(scope, "{} lock waiting started={}", label, started);
            show_contention(folder);
        }
    }
}

void StampedLock::stamp() {
    stamped_ms_ = monotonic_ms();
    std::string bytes(sizeof stamped_ms_, '\0');
    std::memcpy(bytes.data(), &stamped_ms_, bytes.size());
    auto written = write_all_at(lock_.fd(), bytes, 0);
    // The lock is held all the same; waiters just go on counting from the older stamp.
    if (!written) trace(scope_, "lock stamp not written err={}", written.error().name);
    trace(scope_, "{} lock stamped stamp={}", label_, stamped_ms_);
}

}  // namespace zelk
