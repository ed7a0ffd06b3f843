/*
 * Builds numbered log lines in `text` and folds each into `state`, so the next line gets the next
 * number. The state moves after finish_line() has succeeded, so a failed line takes no number.
 */
#include "engine/sessions/log/new_lines.h"

namespace zelk::sessions {

Result<void> NewLines::add(const Record& record, uint64_t ts, uint32_t version) {
    const size_t start = text.size();
    begin_line(text, version, state.last_seq + 1, ts, kind_word(record));
    write_members(text, record);
    TRY(finish_line(text, start));
    // The line's place in the file: with `offset` 1000 and 200 bytes already in `text`, it is
    // 1200.
    apply(state, record, state.last_seq + 1, offset + start, fork_seq);
    return {};
}

Result<void> NewLines::copy(const LogLine& line, const Record* record) {
    const size_t start = text.size();
    begin_line(text, line.version, state.last_seq + 1, line.ts, line.kind);
    text.append(line.members);
    TRY(finish_line(text, start));
    if (record) {
        apply(state, *record, state.last_seq + 1, offset + start, fork_seq);
        return {};
    }
    // Nothing can be folded, yet the number is used up and the line stands after any close.
    ++state.last_seq;
    state.closed = false;
    return {};
}

std::optional<uint64_t> turn_of(const Record& record) {
    if (auto* item = std::get_if<Item>(&record)) return item->turn;
    if (auto* compacted = std::get_if<Compacted>(&record)) return compacted->turn;
    if (auto* committed = std::get_if<TurnCommitted>(&record)) return committed->turn;
    if (auto* interrupted = std::get_if<TurnInterrupted>(&record)) return interrupted->turn;
    if (auto* cancelling = std::get_if<TurnCancelling>(&record)) return cancelling->turn;
    return std::nullopt;
}

bool is_of_lost_input(const SessionState& state, const Record& record) {
    auto* delivered = std::get_if<InputDelivered>(&record);
    auto* withdrawn = std::get_if<InputWithdrawn>(&record);
    const auto& inputs = state.inputs;
    // With last_id 7, a delivery of 9 has no known accept, one of 5 has. Unknown inputs answer
    // false.
    return inputs &&
           ((delivered && delivered->id > inputs->last_id) || (withdrawn && withdrawn->id > inputs->last_id));
}

}  // namespace zelk::sessions
