/*
 * Hands out a share of the waiting text that grows with the time since the last share, up to all
 * of it after a tenth of a second.
 */
#include "engine/tui/transcript/text_flow.h"

#include <algorithm>

namespace zelk::tui {
namespace {

constexpr int64_t kFrameMs = 16, kHorizonMs = 100;

}  // namespace

std::string TextFlow::take(int64_t now_ms) {
    const int64_t passed = now_ms - last_ms_;
    if (waiting_.empty() || passed < kFrameMs) return {};
    last_ms_ = now_ms;
    const int64_t share = std::min(passed, kHorizonMs);
    // After a pause the flow begins gently, with one frame's share.
    const auto all = static_cast<int64_t>(waiting_.size());
    // Rounded up: 50 bytes after 16 ms give (800 + 99) / 100 = 8, and after 2 s the same.
    size_t size =
        static_cast<size_t>((all * (passed > 1000 ? kFrameMs : share) + kHorizonMs - 1) / kHorizonMs);
    size = std::min(std::max<size_t>(size, 3), waiting_.size());
    while (size < waiting_.size() && (waiting_[size] & 0xc0) == 0x80) ++size;
    std::string now = waiting_.substr(0, size);
    waiting_.erase(0, size);
    return now;
}

}  // namespace zelk::tui
