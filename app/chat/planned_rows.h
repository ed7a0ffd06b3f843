#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "app/chat/turn_groups.h"

namespace zelk::app {

// A row of the conversation's list, before it is built.
struct PlannedRow {
    enum Kind : uint8_t { earlier, item, work, no_work, checkpoint, below } kind = item;
    bool within = false;    // it belongs to the opened work above it
    size_t place = 0;       // the first of its items; the number of its turn, for a checkpoint
    size_t group = 0;       // of the items
    float space = 0;        // above it
    size_t prompt = kNone;  // the user message before it: what "retry" sends again
    uint64_t seconds = 0;   // of work

    static constexpr size_t kNone = static_cast<size_t>(-1);
    bool is_same_row(const PlannedRow& other) const {
        return kind == other.kind && within == other.within && place == other.place;
    }
};

// The rows of one conversation. What is over is looked at once, so that a frame costs what has changed in
// it, however long the conversation is.
class PlannedRows {
public:
    struct Asks {
        size_t turns = 12;                                 // the last ones, which are shown
        std::function<bool(size_t user_item)> work_shows;  // of that turn
        std::function<bool(size_t turn)> has_checkpoint;
        bool has_below = false;
    };
    void plan(const ThreadState& thread, const Asks& asks);

    const std::vector<PlannedRow>& rows() const { return rows_; }
    const std::vector<TranscriptGroup>& groups() const { return groups_; }
    size_t hidden() const { return hidden_; }  // user messages before the first row
    size_t start() const { return start_; }    // the first item that shows

private:
    void group(const ThreadState& thread, size_t turns);

    // What the groups so far were made of.
    std::string thread_;
    uint64_t engine_ = 0;  // opened again, a task has other items
    bool loaded_ = false;
    size_t start_ = 0, durations_ = 0;
    size_t over_ = 0, over_groups_ = 0;  // where the last turn begins

    std::vector<TranscriptGroup> groups_;
    TurnMarks marks_;
    size_t hidden_ = 0;
    std::vector<PlannedRow> rows_;
};

}  // namespace zelk::app
