#pragma once
#include <memory>
#include <mutex>

namespace zelk {

// The newest version of a value that one thread writes and any thread reads. What a reader got never changes.
template <typename T>
class Published {
public:
    Published() : now_(std::make_shared<const T>()) {}
    explicit Published(T value) : now_(std::make_shared<const T>(std::move(value))) {}

    std::shared_ptr<const T> get() const {
        std::lock_guard lock(mutex_);
        return now_;
    }
    void set(T value) {
        auto next = std::make_shared<const T>(std::move(value));
        std::lock_guard lock(mutex_);
        now_.swap(next);
    }

private:
    mutable std::mutex mutex_;
    std::shared_ptr<const T> now_;
};

}  // namespace zelk
