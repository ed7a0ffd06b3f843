#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/compaction/work.h"

namespace zelk::agent {

// What a model wrote about the work that a compaction takes out.
struct WorkNotes {
    struct Note {
        uint64_t number{};  // of the turn (0: the one that still runs) or of the call
        std::string text;
    };
    std::vector<Note> turns, calls;
    std::vector<NotesEntry> entries;  // numbered behind those that the session has
    std::string earlier;              // on the earlier compactions; empty: nothing was written
};

// Takes the notes out of the answer, however it is decorated. What isn't about these turns is left out; an
// answer without any of the headings is the note on the last turn.
WorkNotes read_notes(std::string_view answer, std::span<const WorkTurn> turns, const CompactionState& state);

// Marks notes with "[check: …]" that name turns or calls which don't exist, call a failed call a success, or
// give words as the user's that the user never said.
void mark_doubts(WorkNotes& notes, std::span<const WorkTurn> turns, const CompactionState& state);

// The highest numbers that entries have taken, by kind: R, F, D, S, O.
std::array<uint64_t, 5> highest_numbers(const CompactionState& state);

}  // namespace zelk::agent
