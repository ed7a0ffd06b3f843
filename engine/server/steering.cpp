/*
 * Keeps messages, under one mutex, from the time they are added until the turn takes them. A
 * message leaves the waiting list through withdraw(), which forgets it, through take(), which
 * keeps its request's id, or through close(), which returns both kinds of ids and shuts the queue
 * for good.
 */
#include "engine/server/steering.h"

#include <algorithm>
#include <utility>

namespace zelk::server {
namespace {

constexpr size_t kMostMessages = 64, kMostMessageBytes = 65536, kMostBytesWaiting = 1 << 20;

}  // namespace

Result<void> SteeringQueue::add(Message message) {
    if (message.text.empty()) return fail("EmptySteeringMessage");
    if (message.text.size() > kMostMessageBytes) return fail("SteeringMessageTooLarge");
    std::lock_guard lock(mutex_);
    if (!open_) return fail("SteeringNotActive");
    size_t bytes = message.text.size();
    // The new message counts too: with 1,000,000 bytes waiting, one of 50,000 is refused, as
    // 1,050,000 is above 1,048,576.
    for (const Message& other : waiting_) bytes += other.text.size();
    if (waiting_.size() >= kMostMessages || bytes > kMostBytesWaiting) return fail("SteeringQueueFull");
    waiting_.push_back(std::move(message));
    return {};
}

bool SteeringQueue::withdraw(const rpc::Id& request) {
    std::lock_guard lock(mutex_);
    return std::erase_if(waiting_, [&](const Message& message) { return message.request == request; }) > 0;
}

std::vector<SteeringQueue::Message> SteeringQueue::take() {
    std::lock_guard lock(mutex_);
    for (const Message& message : waiting_) taken_in_.push_back(message.request);
    return std::exchange(waiting_, {});
}

SteeringQueue::Left SteeringQueue::close() {
    std::lock_guard lock(mutex_);
    open_ = false;
    Left left{.taken_in = std::exchange(taken_in_, {})};
    for (const Message& message : waiting_) left.waiting.push_back(message.request);
    waiting_.clear();
    return left;
}

}  // namespace zelk::server
