#pragma once
#include <algorithm>
#include <cstdint>
#include <mutex>
#include <optional>

#include "base/sync/deadline.h"

namespace zelk::providers {

struct PauseClock {
    int64_t wall = wall_ms(), monotonic = monotonic_ms();
};

// All models share the plan's allowance. Once it is used up, no request of this process asks again before it
// is back.
class PlanPause {
public:
    void begin(std::optional<uint32_t> seconds, PauseClock now = {}) {
        std::lock_guard lock(mutex_);
        paused_ = true;
        length_ms_ = seconds ? std::optional(int64_t{*seconds} * 1000) : std::nullopt;
        since_ = now;
    }
    void end() {
        std::lock_guard lock(mutex_);
        paused_ = false;
    }

    struct Left {
        bool paused{};
        std::optional<uint32_t> seconds;  // none: nobody knows
    };
    Left left(PauseClock now = {}) const {
        std::lock_guard lock(mutex_);
        if (!paused_) return {};
        // One clock stands still while the machine sleeps, the other one may be set back.
        const int64_t gone = std::max({now.wall - since_.wall, now.monotonic - since_.monotonic, int64_t{0}});
        if (gone >= length_ms_.value_or(kLookAgainMs)) return {};
        if (!length_ms_) return {true, {}};
        return {true, static_cast<uint32_t>((*length_ms_ - gone + 999) / 1000)};
    }

private:
    // Where nobody told when it is back, a request looks now and then: not every front end lets people order
    // a try, and an editor may keep its process for weeks.
    static constexpr int64_t kLookAgainMs = 3'600'000;

    mutable std::mutex mutex_;
    bool paused_ = false;
    std::optional<int64_t> length_ms_;
    PauseClock since_;
};

}  // namespace zelk::providers
