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
        uint64_t last{};  // of several calls that share it
    };
    std::vector<Note> turns, calls;
    std::vector<NotesEntry> entries;  // numbered behind those that the session has
    std::string earlier;              // on the earlier compactions; empty: nothing was written
    std::vector<uint64_t> noted;      // turns that it spoke of, if only to say "none"
    // Notes on what it wasn't asked about; entries that were there already.
    uint64_t unmatched{}, repeated{};
};

// Takes the notes out of the answer, however it is decorated. What isn't about these turns is left out; an
// answer without any of the headings is the note on the last turn.
WorkNotes read_notes(std::string_view answer, std::span<const WorkTurn> turns, const CompactionState& state);

// The turns with work that they say nothing about.
std::vector<uint64_t> turns_left_out(const WorkNotes& notes, std::span<const WorkTurn> turns);

// Adds what a second answer knows beyond the first.
void add_notes(WorkNotes& notes, WorkNotes more);

// What a line of an answer is about, for who follows it while it streams.
struct NotesLine {
    enum class Kind { other, rules, facts, decisions, status, open, earlier, calls } kind{};
    uint64_t first{}, last{};  // calls
};
NotesLine read_notes_line(std::string_view line);

}  // namespace zelk::agent
