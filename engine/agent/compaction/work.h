#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/agent/compaction/retention.h"
#include "engine/agent/compaction/state.h"
#include "engine/conversation/turn.h"

namespace zelk::agent {

// What a compaction takes out of a conversation, with the numbers under which it stays to be found. It looks
// into the turns that it was made of.
struct WorkCall {
    uint64_t number{};  // T
    const ToolCall* call{};
    const ToolResult* result{};
    bool failed() const;
};
struct WorkPiece {                                        // after the prompt, in the order in which it came
    enum class Kind { user, answer, note, call } kind{};  // note: from zelk, not the user
    std::string text;
    size_t call{};  // its place in `calls`
};
struct WorkTurn {
    uint64_t number{};  // M; 0: the turn that still runs
    std::string prompt, final_reply;
    std::vector<WorkPiece> pieces;
    std::vector<WorkCall> calls;
    std::optional<OpenTurnNotes> before;  // its start, which an earlier compaction took

    bool has_work() const;  // something between its messages and the reply
    Texts users() const;    // all that the person wrote, the prompt first
};

std::vector<WorkTurn> taken_work(std::span<const conversation::Turn* const> turns, bool open,
                                 const CompactionCut& cut, const CompactionState& before);

}  // namespace zelk::agent
