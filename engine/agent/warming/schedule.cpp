/*
 * Reckons when to send the next warming from the times it is told. answered() begins a round,
 * due() hands out one warming at a time, and ended() sets the time of the next or stops. The
 * generation ties a warming to the real request it was sent for, so the outcome of an older one
 * can't stop a newer round.
 */
#include "engine/agent/warming/schedule.h"

#include <limits>

namespace zelk::agent {

using Next = WarmingSchedule::Next;

Next WarmingSchedule::stop(std::string_view why) {
    active_ = false;
    why_ = why;
    return {};
}

Next WarmingSchedule::answered(int64_t now_ms, int64_t asked_at_ms) {
    ++generation_;
    begun_ = last_ = asked_at_ms;
    count_ = 0;
    active_ = true;
    why_ = {};
    if (is_late(now_ms)) return stop("late");  // the answer took longer than the cache lasts
    return {Next::Kind::wait, next_at()};
}

void WarmingSchedule::rest() {
    ++generation_;
    active_ = false;
    why_ = {};
}

Next WarmingSchedule::due(int64_t now_ms) {
    if (!active_ || under_way_) return {};
    if (is_late(now_ms)) return stop("late");
    if (now_ms < next_at()) return {Next::Kind::wait, next_at()};
    under_way_ = true;
    sent_generation_ = generation_;
    sent_at_ = now_ms;
    if (count_ < std::numeric_limits<uint32_t>::max()) ++count_;
    return {Next::Kind::send, 0, generation_};
}

Next WarmingSchedule::ended(uint64_t generation, Outcome outcome) {
    if (!under_way_ || generation != sent_generation_) return {};
    under_way_ = false;
    if (!active_) return {};
    if (generation != generation_) return {Next::Kind::wait, next_at()};
    if (outcome != Outcome::read) return stop(outcome == Outcome::missed ? "missed" : "failed");
    last_ = sent_at_;
    // With the default lifetime, a request sent at 1000 puts the cap at 1'801'000. The sixth
    // warming goes out at 1'621'000; the one after it would be due at 1'891'000, so the round ends
    // there.
    if (next_at() > begun_ + 6 * lifetime_) return stop("cap");
    return {Next::Kind::wait, next_at()};
}

bool WarmingSchedule::counts(uint64_t generation, int64_t now_ms) const {
    return active_ && generation == generation_ && !is_late(now_ms);
}

}  // namespace zelk::agent
