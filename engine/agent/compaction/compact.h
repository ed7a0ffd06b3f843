#pragma once
#include <optional>
#include <string>

#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Notes take the place of the older part of a conversation. The newest turns stay word for word, and what
// went is saved, for the model to look up.

struct CompactionOrder {
    enum class Why {
        asked,
        automatic,
        overflow
    } why{};                   // overflow: the provider refused the request as too long
    std::string instructions;  // for the notes, besides the usual ones
    // Of the next request; of its part that always goes along.
    std::optional<uint64_t> request_tokens, fixed_tokens;
};

// Between two requests of a turn. Whether there was anything to take out: then the request is a new one. Its
// failures are of the model call (ModelFailed, SummaryTooLong, EmptySummary), Cancelled, and the store's.
Result<bool> compact_turn(RunningTurn& turn, const CompactionOrder& order);

// Between two turns, because the person asked for it. Tells the host how it went, also when it fails.
Result<bool> compact_session(AgentSession& session, TurnHost& host, const std::string& instructions,
                             const Cancel& cancel);

}  // namespace zelk::agent
