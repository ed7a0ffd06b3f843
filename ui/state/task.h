#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <utility>

#include "base/sync/cancel.h"

namespace zelk::ui {

// Work that goes on elsewhere or later. It is cancelled when this goes or another task takes its place:
// nothing of it comes back then. `detach` lets it finish on its own.
class Task {
public:
    Task() = default;
    explicit Task(Cancel stop) : stop_(std::make_unique<Cancel>(std::move(stop))) {}
    Task(Task&&) noexcept = default;
    Task& operator=(Task&& other) noexcept {
        cancel();
        stop_ = std::move(other.stop_);
        return *this;
    }
    ~Task() { cancel(); }

    void cancel() {
        if (stop_) stop_->request();
        stop_.reset();
    }
    void detach() { stop_.reset(); }
    explicit operator bool() const { return stop_ != nullptr; }  // also after its end

private:
    std::unique_ptr<Cancel> stop_;
};

// The loop of the window thread, as far as work needs it.
// From any thread; runs in order, after the event that is handled now. False once the application has ended:
// then `f` never runs.
bool post(std::function<void()> f);
// On the window thread, after a while; `every` runs again and again.
Task after(std::chrono::milliseconds time, std::function<void()> f);
Task every(std::chrono::milliseconds time, std::function<void()> f);
// Plain blocking code on a worker thread. It should watch the token. `done` comes from it, back on the window
// thread, unless the task was cancelled meanwhile.
Task run_in_background(std::function<std::function<void()>(const Cancel&)> work);

}  // namespace zelk::ui
