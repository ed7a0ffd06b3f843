#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/sync/cancel.h"
#include "base/sync/thread.h"
#include "engine/workspace/capture/capture.h"
#include "engine/workspace/capture/upkeep.h"

namespace zelk::workspace {

// A capture that is being made on a thread of its own. Any thread.
class RunningCapture {
public:
    // What it came to. When that takes too long, or the person won't wait, it is given up: what it would hold
    // by then is no longer what there was. The first one of a repository works on all the same, so that the
    // next finds most of it done.
    CaptureResult wait(Deadline deadline, const Cancel& cancel);

private:
    friend class Captures;
    explicit RunningCapture(CaptureRequest request) : request_(std::move(request)) {}
    void run(CaptureUpkeep& upkeep);

    const CaptureRequest request_;
    const Cancel cancel_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::optional<CaptureResult> result_;
};

// All captures of this process. Ends those that still run when it goes.
class Captures {
public:
    explicit Captures(std::function<CaptureOwners()> owners, CaptureLimits limits = {});
    ~Captures();
    std::shared_ptr<RunningCapture> start(CaptureRequest request);

private:
    struct Work {
        std::shared_ptr<RunningCapture> capture;
        Thread thread;
    };
    CaptureUpkeep upkeep_;
    std::mutex mutex_;
    std::vector<Work> works_;
};

}  // namespace zelk::workspace
