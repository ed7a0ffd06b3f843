/*
 * Works out where a stored session stands while reading as little of its log as it can. The first
 * line gives the origin, a walk back from the end finds the last snapshot and the last activity,
 * and the records after that snapshot are applied to the state it carries. Lines before the
 * snapshot are read from the front only when the snapshot leaves out something that is needed. A
 * reader's start and the number of its first line belong together, so the two are changed as a
 * pair.
 */
#include "engine/sessions/log/summary.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/sessions/log/fields.h"
#include "engine/sessions/log/line.h"

namespace zelk::sessions {
namespace {

// To a caller a body that can't be parsed is the same as a broken line. Failures to read keep
// their name.
Error damaged(const Error& error) { return error == "BadBody" ? Error{"Corrupt", {}} : error; }

// What the walk back from the end meets.
struct Tail {
    std::optional<Snapshot> snapshot;
    uint64_t snapshot_seq = 0, snapshot_end = 0;
    std::optional<uint64_t> active_at, turn_at;  // the last activity, the last record of any turn
    bool cut_short = false;                      // by a damaged line before the snapshot
};

Result<Tail> walk_back(int file, uint64_t first_end, uint64_t end) {
    Tail tail;
    BackwardLogReader reader(file, end);
    // A snapshot doesn't tell when somebody was last active, so the walk goes on past it until
    // that is found too.
    while (!tail.snapshot || !tail.active_at) {
        auto read = reader.previous();
        // With the snapshot in hand, damage further back costs no more than the time of the last
        // activity. Before that it fails the walk.
        if (!read && read.error() == "Corrupt" && tail.snapshot) {
            tail.cut_short = true;
            break;
        }
        auto line = TRY(std::move(read));
        if (!line || line->offset < first_end) break;
        if (line->kind == "item") {
            auto fields = TRY(Fields::split(line->members.substr(1)));
            auto type = TRY(fields.need_text("type"));
            if (!tail.active_at && SessionState::shows_activity(type)) tail.active_at = line->ts;
        }
        // Stands in for the activity when the walk is cut short. A turn_interrupted doesn't count
        // as a sign of work.
        if (!tail.turn_at &&
            (line->kind == "item" || (line->kind.starts_with("turn_") && line->kind != "turn_interrupted")))
            tail.turn_at = line->ts;
        if (line->kind == "snapshot" && !tail.snapshot) {
            auto record = TRY(read_record(line->kind, line->members));
            tail.snapshot = std::get<Snapshot>(*std::move(record));
            tail.snapshot_seq = line->seq;
            tail.snapshot_end = line->offset + line->length;
        }
    }
    return tail;
}

// Recomputes from the lines before a snapshot what the snapshot doesn't tell.
Result<void> recount(int file, uint64_t from, uint64_t to, uint64_t fork_seq, SessionState& state,
                     bool continued, bool inputs) {
    SessionState whole;
    LogReader reader(file, from, to, 2);
    while (auto line = TRY(reader.next()))
        if (auto record = TRY(read_record(line->kind, line->members)))
            apply(whole, *record, line->seq, line->offset, fork_seq);
    if (continued) {
        // No more turns can be continued than have ended: a count of 5 beside 3 committed and 1
        // interrupted becomes 4.
        state.continued = std::min(whole.continued, state.committed + state.interrupted);
        state.continues = state.open_turn && whole.continues;
    }
    if (inputs) state.inputs = std::move(whole.inputs);
    return {};
}

Result<LogSummary> summarize(int file, uint64_t end, bool with_inputs) {
    LogSummary summary;
    LogReader start(file, 0, end, 1);
    auto first = TRY(start.next());
    if (!first || first->kind != "session_created") return fail("Corrupt");
    const uint64_t first_end = first->length;
    auto created = TRY(read_record(first->kind, first->members));
    summary.origin = std::get<SessionCreated>(*std::move(created));
    summary.created = first->ts;
    summary.version = first->version;
    const uint64_t fork_seq = summary.origin.forked_from ? summary.origin.forked_from->seq : 0;

    auto tail = TRY(walk_back(file, first_end, end));
    summary.snapshot_end = tail.snapshot_end;
    // A turn's time is used only after a cut, when activity may lie in the part that wasn't read.
    // Otherwise the time of creation stands.
    summary.updated = tail.active_at.value_or(tail.cut_short ? tail.turn_at.value_or(0) : 0);
    summary.updated = std::max(summary.updated, summary.created);

    uint64_t from = first_end, next_seq = 2;
    summary.state.last_seq = 1;
    if (tail.snapshot) {
        auto stored = TRY(read_state(tail.snapshot->state_json));
        summary.state = std::move(stored.state);
        summary.state.last_seq = tail.snapshot_seq;
        // With a fork at 40, a snapshot numbered 40 is the old session's and one numbered 41 is
        // this one's.
        const bool taken_over = tail.snapshot_seq <= fork_seq;  // it tells of the session that was forked
        if (taken_over) {
            summary.state.children.clear();
            summary.state.inputs.reset();
        }
        // The pair is a record's number and offset. It has to lie after the fork and before the
        // snapshot's end, or it is dropped.
        if (auto& reports = summary.state.reports_from;
            stored.unreadable_reports ||
            (reports && (taken_over || reports->first <= fork_seq || reports->first >= tail.snapshot_seq ||
                         reports->second >= tail.snapshot_end))) {
            trace("session", "{}: the snapshot before {} doesn't fit", summary.origin.id, tail.snapshot_end);
            reports.reset();
        }
        // If the writer of the snapshot didn't know the inputs either, another look is spared,
        // unless they are missing because of the reset above.
        const bool inputs = with_inputs && !summary.state.inputs && (taken_over || !stored.inputs_given_up);
        if (inputs || !stored.counts_continued)
            TRY(recount(file, first_end, tail.snapshot_end, fork_seq, summary.state, !stored.counts_continued,
                        inputs));
        from = tail.snapshot_end;
        next_seq = tail.snapshot_seq + 1;
    }

    LogReader rest(file, from, end, next_seq);
    while (auto line = TRY(rest.next())) {
        summary.version = std::max(summary.version, line->version);
        if (auto record = TRY(read_record(line->kind, line->members))) {
            apply(summary.state, *record, line->seq, line->offset, fork_seq);
        } else {  // of a later version
            // The record can't be applied, but its number is taken, and a log that goes on after
            // its closing isn't closed.
            summary.state.last_seq = line->seq;
            summary.state.closed = false;
        }
    }
    return summary;
}

}  // namespace

Result<LogSummary> summarize_log(int file, uint64_t end, bool with_inputs) {
    auto summary = summarize(file, end, with_inputs);
    if (!summary) return std::unexpected(damaged(summary.error()));
    return summary;
}

}  // namespace zelk::sessions
