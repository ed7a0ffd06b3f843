#include "background/remote/failed_logins.h"

namespace zelk::background {
namespace {

constexpr std::chrono::seconds kWindow{300};
constexpr size_t kMost = 8, kMostAddresses = 512;

void drop_old(std::deque<FailedLogins::Clock::time_point>& times, FailedLogins::Clock::time_point now) {
    while (!times.empty() && now - times.front() >= kWindow) times.pop_front();
}

}  // namespace

bool FailedLogins::too_many(const std::string& address, Clock::time_point now) {
    const std::lock_guard lock(mutex_);
    const auto found = times_.find(address);
    if (found == times_.end()) return false;
    drop_old(found->second, now);
    return found->second.size() >= kMost;
}

void FailedLogins::note(const std::string& address, Clock::time_point now) {
    const std::lock_guard lock(mutex_);
    if (times_.size() >= kMostAddresses && !times_.contains(address))
        std::erase_if(times_, [&](const auto& entry) { return now - entry.second.back() >= kWindow; });
    auto& times = times_[address];
    drop_old(times, now);
    if (times.size() < kMost) times.push_back(now);
}

void FailedLogins::forget(const std::string& address) {
    const std::lock_guard lock(mutex_);
    times_.erase(address);
}

}  // namespace zelk::background
