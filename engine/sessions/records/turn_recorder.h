#pragma once
#include <optional>

#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/turn_items.h"
#include "engine/sessions/store/turn_writer.h"

namespace zelk::sessions {

// A turn that its process left open, for the one that goes on with it.
struct BrokenOffTurn {
    uint64_t number{};
    unsigned crashes{};  // how often it was broken off
    std::string prompt;
    WrittenTurn written;
};

// Keeps a running turn in the log: each call adds what is new. It compares with what it wrote, so a turn may
// come step by step or whole. A turn that is suddenly another one begins anew in the log; readers see only
// the last form.
class TurnRecorder {
public:
    explicit TurnRecorder(DurableSession& session);

    // Its number. One that goes on with `before` has that one's steps as well.
    Result<uint64_t> begin(const UserContent& prompt, const BrokenOffTurn* before);
    Result<void> record(const Turn& so_far);
    // `beside`: what goes with it. A turn that finds no room on the disk stays open, to be ended later.
    Result<void> end(const Turn& turn, std::vector<Record> beside = {});
    void give_up();  // an open turn: what was recorded of it stays
    Result<void> note(std::string_view type, std::string_view json);

    bool is_open() const { return open_; }
    uint64_t first_number() const { return first_; }  // where the turn, open or ended last, begins in the log

    // How much of the turn's start its owner no longer has, after compactions.
    struct Gone {
        size_t steps{}, steering{};
    };
    Gone gone() const { return gone_; }
    // A compaction keeps the open turn without that much of it: from now on it may come so.
    void compacted(const CompactionRecord& record) { compaction_ = record; }

private:
    Result<void> open(const TurnWriter::Opening& opening, const UserContent& prompt);
    Result<void> match(const Turn& turn);
    Result<void> begin_anew(const Turn& turn);

    DurableSession& session_;
    TurnWriter writer_;
    SaveResult save_;
    bool open_ = false;
    uint64_t first_ = 0;
    std::optional<BrokenOffTurn> before_;
    WrittenTurn written_;  // as the owner sees the turn: without what is gone
    Gone gone_;
    std::optional<CompactionRecord> compaction_;  // the last that cut this turn
};

}  // namespace zelk::sessions
