#pragma once
#include <condition_variable>
#include <cstddef>
#include <mutex>

namespace zelk::extensions::mcp {

// Holds up who reads from a server while too much of what it sent waits to be handled.
class ByteBudget {
public:
    static constexpr size_t kMostBytes = 16 << 20;

    void take(size_t bytes) {  // one message is let through whatever its size
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return closed_ || held_ == 0 || held_ + bytes <= kMostBytes; });
        held_ += bytes;
    }
    void give_back(size_t bytes) {
        {
            std::lock_guard lock(mutex_);
            held_ -= bytes;
        }
        changed_.notify_all();
    }
    void close() {  // nobody handles anything any more: readers go on, and end
        {
            std::lock_guard lock(mutex_);
            closed_ = true;
        }
        changed_.notify_all();
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    size_t held_ = 0;
    bool closed_ = false;
};

}  // namespace zelk::extensions::mcp
