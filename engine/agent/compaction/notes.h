#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/agent/compaction/progress.h"
#include "engine/agent/compaction/records.h"

namespace zelk::agent {

// Has notes written on what a compaction takes out. It knows no turn, store or host: only who answers.

struct NotesQuestion {
    std::string text;
    bool after_conversation{};  // it stands behind the conversation as the model last read it
    bool other_model{};         // not the session's own, which was of no use
};
// The answer's text. Cancelled and RouteChanged (another model was chosen while it waited) end all of it;
// SummaryTooLong asks for a shorter question; any other error means that this way is of no use.
using AskForNotes = std::function<Result<std::string>(const NotesQuestion&)>;

struct NotesOrder {
    const CompactionState& state;        // what earlier compactions left
    const std::vector<WorkTurn>& turns;  // in order
    std::string_view earlier;            // the conversation that earlier compactions made, to be summed up
    std::string_view earlier_summary;    // stands for it when nothing better comes
    Texts said;                          // all that the user wrote, as far as it is known
    uint64_t room = UINT64_MAX;          // for what is left of the turns, in tokens
    uint64_t limit = UINT64_MAX;         // of a question with the turns written out, in tokens
    // Of one after the conversation; none: there is no room for it.
    std::optional<uint64_t> after_conversation;
    bool needed{};  // it has to go on, with or without notes
};

// The state with the turns taken in. Without any answer of use the user's own rules are all that is noted:
// where that isn't needed, the last error instead.
Result<CompactionState> write_notes(const NotesOrder& order, const AskForNotes& ask, NotesProgress& progress);

// The state as it will be about then, before anybody is asked: with as many words as notes usually have.
CompactionState with_usual_notes(CompactionState state, const std::vector<WorkTurn>& turns);

}  // namespace zelk::agent
