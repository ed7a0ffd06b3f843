#pragma once
#include <span>
#include <string>

#include "engine/agent/compaction/notes_reply.h"

namespace zelk::agent {

// Notes are checked, not believed: "[check: …]" marks those that name turns or calls which don't exist, cite
// what stands nowhere in the work, call a failed call a success, or give words as the user's that the user
// never wrote. `said`: all that the user wrote in the session, as far as it is known.
void mark_doubts(WorkNotes& notes, std::span<const WorkTurn> turns, const CompactionState& state,
                 std::span<const std::string> said);

// What a compaction may not do to what was there before it. Empty: all is well.
std::string_view wrong_shape(const CompactionState& before, const CompactionState& now);

}  // namespace zelk::agent
