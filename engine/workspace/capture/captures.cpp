/*
 * Makes each capture on a thread of its own and hands out a shared handle to wait on.
 * Captures::start builds the handle and its thread, run puts one result into it under the handle's
 * mutex and wakes the waiters, and wait returns a copy of that result or one that says why it gave
 * up.
 */
#include "engine/workspace/capture/captures.h"

#include "base/git/repository.h"
#include "base/trace/trace.h"

namespace zelk::workspace {

CaptureResult RunningCapture::wait(Deadline deadline, const Cancel& cancel) {
    std::unique_lock lock(mutex_);
    if (auto done = wait_until(lock, changed_, deadline, cancel, [&] { return result_.has_value(); });
        !done) {
        const bool first = [&] {
            const auto repository = git::find_repository(request_.root);
            return repository && !git::is_git_folder(capture_place(*repository).store);
        }();
        // Where the repository has a store already, giving up here also asks the thread to stop,
        // for everyone who waits on this handle.
        if (!first) cancel_.request();
        CaptureResult result{.end = request_.end, .trigger_tool = request_.trigger_tool};
        result.reason = done.error() == "Timeout" ? CaptureReason::timeout : CaptureReason::cancelled;
        return result;
    }
    return *result_;
}

void RunningCapture::run(CaptureUpkeep& upkeep) {
    CaptureResult result{.end = request_.end, .trigger_tool = request_.trigger_tool};
    // Asked on the capture's own thread, so that the measuring behind it doesn't hold up the
    // caller of start.
    if (const auto refused = upkeep.refusal())
        std::tie(result.status, result.reason) = *refused;
    else
        result = capture_workspace(request_, cancel_);
    std::lock_guard lock(mutex_);
    result_ = std::move(result);
    changed_.notify_all();
}

Captures::Captures(std::function<CaptureOwners()> owners, CaptureLimits limits)
    : upkeep_(std::move(owners), limits) {}

Captures::~Captures() {
    // Asked before the members go: the threads in works_ still use upkeep_, which is declared
    // earlier and so outlives them.
    for (const Work& work : works_) work.capture->cancel_.request();
}

std::shared_ptr<RunningCapture> Captures::start(CaptureRequest request) {
    std::shared_ptr<RunningCapture> capture(new RunningCapture(std::move(request)));
    std::lock_guard lock(mutex_);
    std::erase_if(works_, [](const Work& work) {
        std::lock_guard its(work.capture->mutex_);
        return work.capture->result_.has_value();
    });
    auto thread = Thread::start("capture", [this, capture] { capture->run(upkeep_); });
    if (thread) {
        works_.push_back({capture, *std::move(thread)});
    } else {
        trace("workspace", "no capture: {}", thread.error().name);
        // Nobody else has the handle yet, so its mutex isn't needed. A later wait finds the result
        // at once.
        capture->result_ = CaptureResult{
            .status = CaptureStatus::failed, .reason = CaptureReason::io_error, .end = capture->request_.end};
    }
    return capture;
}

}  // namespace zelk::workspace
