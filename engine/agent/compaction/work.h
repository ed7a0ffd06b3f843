#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/agent/compaction/retention.h"
#include "engine/agent/compaction/state.h"
#include "engine/conversation/turn.h"

namespace zelk::agent {

// What a compaction takes out of a conversation, with the numbers under which it stays to be found. Views
// into the turns that it was made of.
struct WorkCall {
    uint64_t number{};  // T
    const ToolCall* call{};
    const ToolResult* result{};
};
struct WorkPiece {  // after the prompt, in the order in which it came
    enum class Kind { user, answer, call } kind{};
    std::string_view text;
    size_t call{};  // its place in `calls`
};
struct WorkTurn {
    uint64_t number{};  // M; 0: the turn that still runs
    std::string_view prompt, final_reply;
    std::vector<WorkPiece> pieces;
    std::vector<WorkCall> calls;
    std::optional<OpenTurnNotes> before;  // its start, which an earlier compaction took
    bool has_work() const { return !calls.empty() || before || !pieces.empty(); }
};

std::vector<WorkTurn> taken_work(std::span<const conversation::Turn* const> turns, bool open,
                                 const CompactionCut& cut, const CompactionState& before);

// One line on a call's arguments, and one on the whole call: "shell make test (exit 2, 40 lines)".
std::string arguments_digest(std::string_view json);
std::string call_line(const WorkCall& call);

// As it is saved, to be opened by its ID: "T12", "M3".
std::string call_record(const WorkCall& call);
std::string turn_record(const WorkTurn& turn);

}  // namespace zelk::agent
