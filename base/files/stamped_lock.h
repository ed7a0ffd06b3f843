#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/files/file.h"

namespace zelk {

// A lock whose holder shows signs of life, for work that may take long (a sign-in that asks a server). The
// lock file holds the holder's last stamp; who waits counts from it, so that nobody gives up on a holder that
// works nor waits for one that hangs.
class StampedLock {
public:
    // LockBusy once the limit has passed since the later of this call and the holder's last stamp; Cancelled.
    // The trace, in `scope`, calls the lock by its `label`.
    static Result<StampedLock> take(const Folder& folder, std::string_view name, int64_t limit_ms,
                                    std::string scope, std::string label,
                                    const Cancel& cancel = Cancel::never());
    StampedLock(StampedLock&&) = default;
    StampedLock& operator=(StampedLock&&) = default;

    void stamp();  // a sign of life, before and after each long step

private:
    StampedLock(FileLock lock, std::string scope, std::string label)
        : lock_(std::move(lock)), scope_(std::move(scope)), label_(std::move(label)) {}
    FileLock lock_;
    std::string scope_, label_;
    int64_t stamped_ms_ = 0;  // monotonic: shared by all processes since the machine's start
};

}  // namespace zelk
