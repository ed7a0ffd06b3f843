#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "app/state/thread_state.h"

namespace zelk::app {

// Items of a conversation that are shown as one row.
struct TranscriptGroup {
    enum Kind : uint8_t { single, exploration, commands } kind = single;
    std::vector<size_t> items;  // their places in the thread; never none
};

// What is shown of a long conversation: its last turns.
struct ShownPart {
    size_t start = 0;   // the first item
    size_t hidden = 0;  // user messages before it
};
ShownPart shown_part(const ThreadState& thread, size_t turns);

// Of the items [start, end), behind the groups that are there.
std::vector<TranscriptGroup> group_items(const ThreadState& thread, size_t start, size_t end = SIZE_MAX,
                                         std::vector<TranscriptGroup> groups = {});

// The work of a finished turn, folded into one row: groups [first, end), told by its user message's place.
struct TurnSummary {
    size_t end = 0, user_item = 0;
    uint64_t seconds = 0;  // 0: unknown
};
struct TurnMarks {
    std::map<size_t, TurnSummary> summaries;     // by the first group
    std::map<size_t, uint64_t> reply_durations;  // of turns without work, by the reply's group; seconds
};
// From that group on, which begins a turn unless it is the first; what was marked of later ones is forgotten.
TurnMarks mark_turns(const ThreadState& thread, const std::vector<TranscriptGroup>& groups, size_t from = 0,
                     TurnMarks marks = {});

}  // namespace zelk::app
