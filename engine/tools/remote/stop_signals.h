#pragma once
#include <atomic>

#include "base/files/fd.h"
#include "base/sync/cancel.h"
#include "base/sync/thread.h"

namespace zelk::tools::remote {

// The signals that ask this process to end what it does: TERM, and INT and HUP unless they are ignored. They
// no longer end the process itself. Made before any other thread.
class StopSignals {
public:
    StopSignals();
    ~StopSignals();
    const Cancel& stop() const { return stop_; }
    int status() const;  // of a process that was stopped: 128 and the first signal's number

private:
    Cancel stop_, over_;
    std::atomic<int> first_ = 0;
    Fd signals_;
    Thread thread_;
};

}  // namespace zelk::tools::remote
