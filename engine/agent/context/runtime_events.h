#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace zelk::agent {

// What compactions and the accounting of the window did lately in this process, for who looks for a fault.
// The words are those of reports, the order is that of stored numbers.
enum class RuntimeEventKind : uint8_t {
    log,
    provider_start,
    provider_completed,
    summary_transport_failed,
    summary_too_long,
    summary_incomplete,
    summary_tool_call_rejected,
    summary_truncated,
    source_checkpointed,
    transaction_failed,
    credential_unauthorized,
    committed,
    decision,
    overflow_without_compaction,
    no_compactable_context,
    retention_exhausted,
    retention_forced_zero,
    installed,
    overflow_recovery_incomplete,
    provider_overflow_recovery,
    provider_block_failed
};
struct RuntimeEvent {
    RuntimeEventKind kind{};
    bool failed{};
    std::string detail;
    uint64_t turn{}, step{}, subagent{};  // 0: none
    // Set when it is kept:
    int64_t at_ms{};
    uint64_t sequence{};  // from 1 on
    bool truncated{};     // the detail was longer
};

// Also writes it to the trace. Any thread.
void note_event(RuntimeEvent event);

// While this lives, what its thread notes belongs to a turn: to the step that comes then.
class EventsOfTurn {
public:
    EventsOfTurn(const uint64_t& turn, const uint64_t& steps, uint64_t subagent);
    ~EventsOfTurn();
    EventsOfTurn(const EventsOfTurn&) = delete;
    EventsOfTurn& operator=(const EventsOfTurn&) = delete;

private:
    friend void note_event(RuntimeEvent event);
    const uint64_t &turn_, &steps_;
    const uint64_t subagent_;
    EventsOfTurn* const before_;
};

struct RuntimeEvents {
    std::vector<RuntimeEvent> newest;    // 64, the oldest first
    std::vector<RuntimeEvent> failures;  // the newest 32 that failed: others can't push them out
    uint64_t all_failures{};
};
RuntimeEvents runtime_events();

}  // namespace zelk::agent
