#pragma once
#include <algorithm>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

namespace zelk {

// The newest entries of something that goes on, and how many there ever were. Any thread.
template <typename T>
class Ring {
public:
    explicit Ring(size_t room) : room_(std::max<size_t>(room, 1)) {}

    void add(T entry) {
        std::lock_guard lock(mutex_);
        if (entries_.size() == room_) entries_.pop_front();
        entries_.push_back(std::move(entry));
        ++count_;
    }

    struct Kept {
        std::vector<T> entries;  // the oldest first
        uint64_t count{};        // of all
    };
    Kept read() const {
        std::lock_guard lock(mutex_);
        return {{entries_.begin(), entries_.end()}, count_};
    }

private:
    const size_t room_;
    mutable std::mutex mutex_;
    std::deque<T> entries_;
    uint64_t count_ = 0;
};

}  // namespace zelk
