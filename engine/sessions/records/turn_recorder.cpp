/*
 * Writes a running turn to the session log as the difference between what the caller holds now and
 * what `written_` says is there already. begin opens the turn, record adds to it and end closes
 * it. The last two first go through match, which checks that the given turn still continues the
 * written one and otherwise starts it over. The remembered broken-off turn and compaction shape
 * such a fresh start, and both are dropped once the turn has ended.
 */
#include "engine/sessions/records/turn_recorder.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/trace/trace.h"
#include "engine/sessions/records/pictures.h"
#include "engine/sessions/store/saved_outputs.h"

namespace zelk::sessions {
namespace {

// Keeps the pictures' bytes in the session.
UserContent with_kept_images(DurableSession& session, const UserContent& prompt) {
    UserContent kept = with_picture_bytes(prompt);
    for (ImageAttachment& image : kept.images) {
        if (!image.bytes || image.snapshot_sha256.empty()) continue;  // the latter stands in the item
        auto digest = session.put_blob(*image.bytes);
        if (digest && *digest == image.snapshot_sha256) continue;
        trace("session", "image {} stays in its message: {}", image.id,
              digest ? "another digest" : digest.error().name);
        // Without its digest the image no longer counts as kept in a blob, so a failed put costs
        // room in the message but not the turn.
        image.snapshot_sha256.clear();
    }
    return kept;
}

}  // namespace

TurnRecorder::TurnRecorder(DurableSession& session)
    : session_(session), writer_(session), save_([&](ToolResult& result) {
          return save_result([&](std::string_view bytes) { return session.put_blob(bytes); }, result);
      }) {}

Result<void> TurnRecorder::open(const TurnWriter::Opening& opening, const UserContent& prompt) {
    // Stays false until the whole opening is written: after a failure here the next record or end
    // finds no open turn and starts one through match.
    open_ = false;
    if (prompt.images.empty()) {
        auto records = TRY(prompt_records(prompt));
        first_ = TRY(writer_.begin(opening, std::move(records)));
    } else {
        first_ = TRY(writer_.begin(opening, {}));  // blobs need the folder that comes with the first turn
        auto records = TRY(prompt_records(with_kept_images(session_, prompt)));
        TRY(writer_.add(std::move(records)));
    }
    open_ = true;
    return {};
}

Result<uint64_t> TurnRecorder::begin(const UserContent& prompt, const BrokenOffTurn* before) {
    before_.reset();
    // Only the same prompt text lets the new turn count the old one's steps as its own; otherwise
    // it starts empty.
    if (before && before->prompt == prompt.text) before_ = *before;
    written_ = before_ ? before_->written : WrittenTurn();
    gone_ = {};
    compaction_.reset();
    TRY(open({.continues = before_.has_value(),
              .extends = before_.has_value(),
              .crashes = before_ ? before_->crashes : 0},
             prompt));
    uint64_t number = first_;
    // The turn now begins in the log where the broken-off one did, but the caller gets the number
    // just opened: going on with turn 4 as turn 5 returns 5 and leaves first_ at 4.
    if (before_) first_ = before_->number;
    return number;
}

// Makes sure that the log has a beginning of this turn.
Result<void> TurnRecorder::match(const Turn& turn) {
    if (open_ && goes_on_from(turn, written_)) return {};
    if (open_ && compaction_) {
        Gone gone{compaction_->keep_tool_steps, compaction_->keep_steering};
        // Drops only what this compaction cut beyond the one before: with 2 steps gone already and
        // 5 in the record, 3 more leave the start of written_.
        auto rest = without_start(written_, gone.steps - gone_.steps, gone.steering - gone_.steering);
        if (goes_on_from(turn, rest)) {
            written_ = std::move(rest);
            gone_ = gone;
            return {};
        }
    }
    if (open_) TRY(writer_.supersede("stream_mismatch"));
    return begin_anew(turn);
}

Result<void> TurnRecorder::begin_anew(const Turn& turn) {
    size_t had = written_.steps.size(), has = turn.execution.tool_steps.size();
    // It takes the place of the turn that it went on with when it has all of it; else both stay.
    bool replaces = before_ && has >= before_->written.steps.size();
    written_ = {};
    gone_ = {};
    TRY(open({.continues = replaces, .crashes = replaces ? before_->crashes : 0}, turn.user));
    before_.reset();
    if (!compaction_) return {};
    compaction_->keep_from_turn = first_;
    // Fewer steps than were written mean that the turn came already cut, so nothing more is to be
    // taken from its start.
    if (has < had) compaction_->keep_tool_steps = compaction_->keep_steering = 0;
    return writer_.add({Compacted{.json = compaction_json(*compaction_)}});
}

Result<void> TurnRecorder::record(const Turn& so_far) {
    TRY(match(so_far));
    // new_records moves written_ ahead while it builds the records, so this copy is what undoes
    // that when the log refuses them.
    WrittenTurn before = written_;
    auto records = TRY(new_records(so_far, written_, save_));
    auto added = writer_.add(std::move(records));
    if (!added) written_ = std::move(before);  // what is missing in the log comes with the next step
    return added;
}

Result<void> TurnRecorder::end(const Turn& turn, std::vector<Record> beside) {
    TRY(match(turn));
    WrittenTurn before = written_;
    auto rest = ending_records(turn, written_, save_);
    Result<void> ended = rest ? Result<void>() : std::unexpected(rest.error());
    if (rest) {
        std::ranges::move(beside, std::back_inserter(*rest));
        ended = turn.interruption ? writer_.interrupt(turn.interruption->failed, *std::move(rest))
                                  : writer_.commit(*std::move(rest));
    }
    if (!ended && lacks_room(ended.error())) {  // it comes again
        written_ = std::move(before);
        return ended;
    }
    // The last records couldn't be built, so the turn is closed as failed without them.
    if (!rest) give_up();
    open_ = false;
    before_.reset();
    compaction_.reset();
    return ended;
}

void TurnRecorder::give_up() {
    if (std::exchange(open_, false)) (void)writer_.interrupt(true, {});
}

Result<void> TurnRecorder::note(std::string_view type, std::string_view json) {
    if (!open_) return fail("NoOpenTurn");
    TRY(writer_.add({Item{.type = std::string(type), .json = std::string(json)}}));
    if (type == "mcp_bridge_call") ++written_.mcp_bridge_calls;
    return {};
}

}  // namespace zelk::sessions
