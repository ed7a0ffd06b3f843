/*
 * A state machine without clock, thread or lock: the caller reports events one at a time with the
 * present time, carries out the returned actions in their order, and calls tick once due() is
 * reached. A wish starts an idle server, up sends the calls that waited, and down either sets a
 * time for the next try or gives up. They share the phase, the list of calls, the counts of starts
 * and losses, and the timers.
 */
#include "engine/extensions/mcp/runtime/supervisor.h"

#include <algorithm>
#include <utility>

namespace zelk::extensions::mcp {
namespace {

using Decision = Supervisor::Action::Kind;

// Counts waiting and sent calls together; the next one is refused at once.
constexpr size_t kMostCalls = 24;
constexpr int64_t kStableMs = 60'000, kLongestWaitMs = 30'000;

}  // namespace

// Starts only from idle, so it may be called after any event: while connecting, backing off or
// failed it does nothing. A call that was sent is no reason to start.
void Supervisor::start_if_wanted(Actions& actions) {
    const bool wanted =
        wants_tools_ || std::ranges::any_of(calls_, [](const Call& call) { return !call.sent; });
    if (phase_ != Phase::idle || !wanted || starts_ >= limits_.starts) return;
    phase_ = Phase::connecting;
    ++starts_;
    actions.push_back({Decision::start});
}

// One that was given up gets one more try each time somebody wants it.
void Supervisor::revive() {
    if (phase_ != Phase::failed) return;
    phase_ = Phase::idle;
    // One below the limit, so that a single start is allowed and its failure leads straight back
    // to failed. With a limit of 0 it stays 0 and nothing starts.
    starts_ = limits_.starts ? limits_.starts - 1 : 0;
}

// To be called after whatever may change quiet() or the phase: it sets the time anew or clears it.
// An idle_ms of 0 leaves it cleared.
void Supervisor::settle_idle(int64_t now) {
    idle_at_ = phase_ == Phase::ready && quiet() && limits_.idle_ms ? now + limits_.idle_ms : kNever;
}

bool Supervisor::was_sent(uint32_t call) const {
    auto found = std::ranges::find(calls_, call, &Call::id);
    return found != calls_.end() && found->sent;
}

Supervisor::Actions Supervisor::want_call(uint32_t call, int64_t now) {
    if (calls_.size() == kMostCalls) return {{Decision::end, call, Supervisor::End::full}};
    revive();
    // Marked as sent only when the connection is ready; otherwise it waits in the list until up.
    // So unsent calls exist only outside ready.
    calls_.push_back({call, phase_ == Phase::ready});
    Actions actions;
    if (phase_ == Phase::ready) actions.push_back({Decision::send, call});
    settle_idle(now);
    start_if_wanted(actions);
    return actions;
}

Supervisor::Actions Supervisor::want_tools(int64_t now) {
    if (phase_ == Phase::idle && stopped_idle_) return {{Decision::list_known}};
    Actions actions;
    if (phase_ == Phase::ready) {
        // Keeps the server from counting as quiet until listed() comes; otherwise it could be
        // stopped in the middle of listing.
        listing_ = true;
        settle_idle(now);
        return {{Decision::list}};
    }
    // A wish that is already noted needs no second action; one list will answer both.
    if (std::exchange(wants_tools_, true)) return {};
    revive();
    start_if_wanted(actions);
    return actions;
}

Supervisor::Actions Supervisor::cancel(uint32_t call) {
    const auto waits = [&](const Call& each) { return each.id == call && !each.sent; };
    return std::erase_if(calls_, waits) ? Actions{{Decision::end, call, Supervisor::End::cancelled}}
                                        : Actions{};
}

Supervisor::Actions Supervisor::drop(int64_t now) {
    Actions actions{{Decision::stop}};
    for (const Call& call : std::exchange(calls_, {}))
        actions.push_back(
            {Decision::end, call.id, call.sent ? Supervisor::End::dropped_midway : Supervisor::End::dropped});
    phase_ = Phase::idle;
    starts_ = losses_ = 0;
    if (wants_tools_) {
        actions.push_back({Decision::list_failed});
        wants_tools_ = false;
    }
    stopped_idle_ = listing_ = false;
    wake_at_ = stable_at_ = kNever;
    settle_idle(now);
    start_if_wanted(actions);
    return actions;
}

Supervisor::Actions Supervisor::up(int64_t now) {
    if (phase_ != Phase::connecting) return {};
    phase_ = Phase::ready;
    losses_ = 0;
    Actions actions;
    // A single | on purpose: || would skip the second exchange when tools are wanted, and
    // stopped_idle_ would stay set. After an idle stop the list is fetched anew, since it may have
    // changed.
    if (std::exchange(wants_tools_, false) | std::exchange(stopped_idle_, false)) {
        listing_ = true;
        actions.push_back({Decision::list});
    }
    for (Call& call : calls_) {
        call.sent = true;
        actions.push_back({Decision::send, call.id});
    }
    stable_at_ = now + (limits_.idle_ms ? std::min(limits_.idle_ms, kStableMs) : kStableMs);
    settle_idle(now);
    return actions;
}

Supervisor::Actions Supervisor::down(int64_t now) {
    // A connection that ends after a stop finds the phase idle and isn't counted as a failure.
    if (phase_ != Phase::connecting && phase_ != Phase::ready) return {};
    losses_ = 0;
    stopped_idle_ = listing_ = false;
    stable_at_ = idle_at_ = kNever;
    Actions actions;
    for (const Call& call : std::exchange(calls_, {}))
        actions.push_back(
            {Decision::end, call.id, call.sent ? Supervisor::End::lost : Supervisor::End::never_sent});
    if (starts_ < limits_.starts) {
        phase_ = Phase::backing_off;
        // Doubles from one second: the third failed start gives 1000 << 2 = 4000 ms, the sixth
        // 32000, cut to 30000. The max keeps a count of 0, after a stable connection, from
        // wrapping below zero.
        wake_at_ = now + std::min<int64_t>(1000ll << std::min(std::max(starts_, 1u) - 1, 5u), kLongestWaitMs);
        return actions;
    }
    phase_ = Phase::failed;
    // A wish for tools outlives the waits between tries and is given up only here, while calls end
    // at each loss.
    if (std::exchange(wants_tools_, false)) actions.push_back({Decision::list_failed});
    return actions;
}

void Supervisor::listed(int64_t now) {
    if (std::exchange(listing_, false)) settle_idle(now);
}

Supervisor::Actions Supervisor::answered(uint32_t call, bool lost, int64_t now) {
    if (!std::erase_if(calls_, [&](const Call& each) { return each.id == call && each.sent; })) return {};
    losses_ = lost ? losses_ + 1 : 0;
    settle_idle(now);
    const bool others = std::ranges::any_of(calls_, [](const Call& each) { return each.sent; });
    // Calls still running keep the connection alive, even past the limit. If one of them is
    // answered, the losses start again from 0.
    if (losses_ < limits_.losses || phase_ != Phase::ready || others) return {};
    phase_ = Phase::idle;
    starts_ = losses_ = 0;
    listing_ = false;
    stable_at_ = idle_at_ = kNever;
    return {{Decision::stop}};
}

int64_t Supervisor::due() const { return std::min({wake_at_, stable_at_, idle_at_}); }

Supervisor::Actions Supervisor::tick(int64_t now) {
    Actions actions;
    if (wake_at_ <= now) {
        wake_at_ = kNever;
        // start_if_wanted needs idle, so this must come first. If nobody wants anything by now, it
        // simply stays idle.
        if (phase_ == Phase::backing_off) phase_ = Phase::idle;
        start_if_wanted(actions);
    }
    if (stable_at_ <= now) {
        stable_at_ = kNever;
        // It stayed up long enough, so the failed starts before it no longer lengthen the next
        // wait.
        starts_ = 0;
    }
    if (idle_at_ <= now) {
        idle_at_ = kNever;
        if (phase_ != Phase::ready || !quiet()) return actions;
        phase_ = Phase::idle;
        // Lets want_tools answer from the known list without a start, until the server is up
        // again.
        stopped_idle_ = true;
        starts_ = 0;
        stable_at_ = kNever;
        actions.push_back({Decision::stop});
    }
    return actions;
}

}  // namespace zelk::extensions::mcp
