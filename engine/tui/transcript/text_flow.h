#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace zelk::tui {

// Answers arrive in bursts. This lets them show as an even flow that never falls more than a tenth of a
// second behind.
class TextFlow {
public:
    void add(std::string_view text) { waiting_ += text; }
    bool empty() const { return waiting_.empty(); }

    std::string take(int64_t now_ms);  // what is to show by now: whole characters
    std::string take_all() { return std::exchange(waiting_, {}); }

private:
    std::string waiting_;
    int64_t last_ms_ = 0;
};

}  // namespace zelk::tui
