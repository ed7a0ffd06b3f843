#include "engine/sessions/log/new_lines.h"

namespace zelk::sessions {

Result<void> NewLines::add(const Record& record, uint64_t ts, uint32_t version) {
    const size_t start = text.size();
    begin_line(text, version, state.last_seq + 1, ts, kind_word(record));
    write_members(text, record);
    TRY(finish_line(text, start));
    apply(state, record, state.last_seq + 1, offset + start, fork_seq);
    return {};
}

Result<void> NewLines::copy(const LogLine& line) {
    const size_t start = text.size();
    begin_line(text, line.version, state.last_seq + 1, line.ts, line.kind);
    text.append(line.members);
    TRY(finish_line(text, start));
    ++state.last_seq;
    state.closed = false;
    return {};
}

}  // namespace zelk::sessions
