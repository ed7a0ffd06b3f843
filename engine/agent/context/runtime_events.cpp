/*
 * Keeps the latest events of context compaction in memory, for the whole process. note_event
 * writes an event to the trace, stamps it and adds it to a ring of all events and, if it failed,
 * to one of failures; runtime_events reads both under the same lock. An EventsOfTurn ties what its
 * thread notes meanwhile to a turn, through a thread-local pointer.
 */
#include "engine/agent/context/runtime_events.h"

#include <utility>

#include "base/sync/deadline.h"
#include "base/sync/ring.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::agent {
namespace {

constexpr size_t kMostDetail = 512;

using Kind = RuntimeEventKind;
constexpr auto kEventWords =
    enum_words<Kind>({{Kind::log, "log"},
                      {Kind::provider_start, "provider_start"},
                      {Kind::provider_completed, "provider_completed"},
                      {Kind::summary_transport_failed, "summary_transport_failed"},
                      {Kind::summary_too_long, "summary_too_long"},
                      {Kind::summary_incomplete, "summary_incomplete"},
                      {Kind::summary_tool_call_rejected, "summary_tool_call_rejected"},
                      {Kind::summary_truncated, "summary_truncated"},
                      {Kind::source_checkpointed, "source_checkpointed"},
                      {Kind::transaction_failed, "transaction_failed"},
                      {Kind::credential_unauthorized, "credential_unauthorized"},
                      {Kind::committed, "committed"},
                      {Kind::decision, "decision"},
                      {Kind::overflow_without_compaction, "overflow_without_compaction"},
                      {Kind::no_compactable_context, "no_compactable_context"},
                      {Kind::retention_exhausted, "retention_exhausted"},
                      {Kind::retention_forced_zero, "retention_forced_zero"},
                      {Kind::installed, "installed"},
                      {Kind::overflow_recovery_incomplete, "overflow_recovery_incomplete"},
                      {Kind::provider_overflow_recovery, "provider_overflow_recovery"},
                      {Kind::provider_block_failed, "provider_block_failed"}});

// The order of the numbers is that of the ring: both are taken under one lock.
struct Events {
    std::mutex order;
    uint64_t sequence = 0;
    Ring<RuntimeEvent> newest{64}, failures{32};
};
Events& events() {
    static Events all;
    return all;
}

thread_local EventsOfTurn* turn_here = nullptr;

}  // namespace

// Holds references, so it follows the counters as they advance; turn and steps must outlive this
// object. The one in force until now is remembered, which lets them nest.
EventsOfTurn::EventsOfTurn(const uint64_t& turn, const uint64_t& steps, uint64_t subagent)
    : turn_(turn), steps_(steps), subagent_(subagent), before_(std::exchange(turn_here, this)) {}
// Right only if they end in the reverse order of their start, on the same thread, as local
// variables do.
EventsOfTurn::~EventsOfTurn() { turn_here = before_; }

void note_event(RuntimeEvent event) {
    trace("context_compaction", "{}{} {}", kEventWords[event.kind], event.failed ? " failed" : "",
          event.detail);
    // Counted in bytes: a detail of 600 is cut to 512, or a little less to keep the last character
    // whole. The trace above got it in full.
    const std::string_view kept = utf8_prefix(event.detail, kMostDetail);
    event.truncated = kept.size() < event.detail.size();
    event.detail.resize(kept.size());
    event.at_ms = wall_ms();
    // With turn 0 there is none to belong to, and the event keeps the numbers its caller gave.
    if (turn_here && turn_here->turn_) {
        event.turn = turn_here->turn_;
        // With steps at 2, the event belongs to step 3.
        event.step = turn_here->steps_ + 1;
        event.subagent = turn_here->subagent_;
    }
    Events& all = events();
    std::lock_guard lock(all.order);
    event.sequence = ++all.sequence;
    // Copied first, since the event is moved away right after.
    if (event.failed) all.failures.add(event);
    all.newest.add(std::move(event));
}

RuntimeEvents runtime_events() {
    Events& all = events();
    std::lock_guard lock(all.order);
    auto failures = all.failures.read();
    return {all.newest.read().entries, std::move(failures.entries), failures.count};
}

}  // namespace zelk::agent
