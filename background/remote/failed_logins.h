#pragma once
#include <chrono>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

namespace zelk::background {

// Who guessed wrong lately, by address, or by network with IPv6: eight times in five minutes, and no more is
// looked at.
class FailedLogins {
public:
    using Clock = std::chrono::steady_clock;
    bool too_many(const std::string& address, Clock::time_point now);
    // Before a guess is looked at, as others may come at once; false: it was one too many.
    bool note(const std::string& address, Clock::time_point now);
    void forget(const std::string& address);

private:
    std::mutex mutex_;
    std::unordered_map<std::string, std::deque<Clock::time_point>> times_;
};

}  // namespace zelk::background
