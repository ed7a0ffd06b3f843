#pragma once
#include <optional>
#include <string>

#include "engine/agent/compaction/notes_model.h"

namespace zelk::agent {

// Notes take the place of the older part of a conversation. The newest turns stay word for word, and what
// went is saved, for the model to look up.

struct CompactionOrder {
    enum class Why {
        asked,
        automatic,
        overflow
    } why{};                   // overflow: the provider refused the request as too long
    std::string instructions;  // of hooks, for the notes
    // Of the next request; of its part that always goes along.
    std::optional<uint64_t> request_tokens, fixed_tokens;
    WaitForModel wait;  // for the end of what keeps the notes' model from answering
};

// Between two requests of a turn, whose draft stands as the last one went out. Whether there was something to
// take out: the request is then a new one. A request that still fits goes out without a compaction that
// failed; one that doesn't is compacted in any case.
//
// RouteChanged: another model was chosen in a wait, all is to be planned anew. Cancelled. Else why there are
// no notes, though the next request could go out as it is, or the store's.
Result<bool> compact_turn(RunningTurn& turn, const CompactionOrder& order);

// Between two turns, because the person asked for it. Tells the host how it went, also when it fails; takes
// none of its messages.
Result<bool> compact_session(AgentSession& session, TurnHost& host, const Cancel& cancel);

}  // namespace zelk::agent
