#pragma once
#include <atomic>
#include <memory>

#include "base/error.h"
#include "base/files/fd.h"
#include "base/sync/cancel.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"

namespace zelk::cli {

// While it lives, Ctrl-C, SIGTERM and SIGHUP ask the run to stop, so that it can still store what was done.
// One that takes longer than `patience_ms` for that, or gets another signal later on, ends there.
class InterruptGuard {
public:
    // HeadlessInterruptBusy: there is one already.
    static Result<std::unique_ptr<InterruptGuard>> install(int64_t patience_ms = 500);
    ~InterruptGuard();

    const Cancel& cancel() const { return cancel_; }
    bool interrupted() const { return signal_ != 0; }
    // For something that has to be done on the way out, however it came to that.
    void give_time(Deadline until) const { given_ms_ = until.poll_ms() + monotonic_ms(); }
    // What a command ends with: its own status, or that of an interrupted one.
    Result<int> status_of(Result<int> status) const { return signal_ ? Result<int>(128 + signal_) : status; }
    // Ends the process by the signal that came, so that whoever started it sees an interrupted program.
    [[noreturn]] void end_interrupted() const;

private:
    explicit InterruptGuard(int64_t patience_ms) : patience_ms_(patience_ms) {}
    void wait_for_signals();

    const int64_t patience_ms_;
    Cancel cancel_;
    std::atomic<int> signal_{0};
    mutable std::atomic<int64_t> given_ms_{0};
    Fd woken_, wake_;
    Thread thread_;
};

}  // namespace zelk::cli
