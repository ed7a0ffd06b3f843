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
    bool without_notes{};  // asking for them has failed too often
};

struct Compacted {
    bool changed{};  // there was something to take out: the request is a new one
    // The model that writes the notes has trouble that time or a person mends. Nothing has changed yet.
    std::optional<providers::ModelFailure> trouble;
};
// Between two requests of a turn, which waits for the end of such trouble as it does for its own, and then
// comes back. Its errors: what the model wrote is of no use (ModelFailed, SummaryTooLong, SummaryIncomplete,
// EmptySummary) though the next request could go out as it is; Cancelled, and the store's.
Result<Compacted> compact_turn(RunningTurn& turn, const CompactionOrder& order);

// Between two turns, because the person asked for it. Tells the host how it went, also when it fails; takes
// none of its messages.
Result<bool> compact_session(AgentSession& session, TurnHost& host, const std::string& instructions,
                             const Cancel& cancel);

}  // namespace zelk::agent
