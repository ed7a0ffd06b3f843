/*
 * Limits login attempts with a sliding window: for each network it keeps the times of the latest
 * ones, oldest first, under one mutex. A caller may ask too_many early, but only note takes up a
 * place, and forget clears the network after a login that was right.
 */
#include "background/remote/failed_logins.h"

#include <arpa/inet.h>
#include <netinet/in.h>

namespace zelk::background {
namespace {

constexpr std::chrono::seconds kWindow{300};
constexpr size_t kMost = 8, kMostNetworks = 512;

void drop_old(std::deque<FailedLogins::Clock::time_point>& times, FailedLogins::Clock::time_point now) {
    while (!times.empty() && now - times.front() >= kWindow) times.pop_front();
}

// Whoever has one IPv6 address has the 2^64 around it.
std::string network_of(const std::string& address) {
    in6_addr whole;
    // inet_pton takes no zone such as "%eth0", so it is cut off first. The key is then the first 8
    // raw bytes; IPv4, also in its mapped form, keeps its text as the key.
    const std::string plain = address.substr(0, address.find('%'));
    if (::inet_pton(AF_INET6, plain.c_str(), &whole) != 1 || IN6_IS_ADDR_V4MAPPED(&whole)) return address;
    return {reinterpret_cast<const char*>(&whole), 8};
}

}  // namespace

bool FailedLogins::too_many(const std::string& address, Clock::time_point now) {
    const std::lock_guard lock(mutex_);
    const auto found = times_.find(network_of(address));
    if (found == times_.end()) return false;
    drop_old(found->second, now);
    return found->second.size() >= kMost;
}

bool FailedLogins::note(const std::string& address, Clock::time_point now) {
    const std::lock_guard lock(mutex_);
    const std::string network = network_of(address);
    if (times_.size() >= kMostNetworks && !times_.contains(network))
        std::erase_if(times_, [&](const auto& entry) { return now - entry.second.back() >= kWindow; });
    auto& times = times_[network];
    drop_old(times, now);
    // A refused attempt isn't recorded, so it doesn't lengthen the wait: a place is free again 300
    // seconds after the oldest recorded one.
    if (times.size() >= kMost) return false;
    times.push_back(now);
    return true;
}

void FailedLogins::forget(const std::string& address) {
    const std::lock_guard lock(mutex_);
    times_.erase(network_of(address));
}

}  // namespace zelk::background
