/*
 * Gives a moment to the host, then to the hooks if hook_record makes a record of it; a turn of 0
 * leaves the record's turn_id alone.
 */
#include "engine/agent/moments.h"

#include "engine/agent/hook_events.h"

namespace zelk::agent {

extensions::HookRunResult tell(const AgentSession& session, TurnHost& host, const Moment& moment,
                               const Cancel& cancel, uint64_t turn) {
    host.hear(moment);
    auto record = hook_record(session, moment);
    if (!record) return {};
    if (turn) record->turn_id = turn;
    return run_hooks(session, host, *std::move(record), cancel);
}

}  // namespace zelk::agent
