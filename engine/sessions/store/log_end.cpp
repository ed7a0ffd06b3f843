#include "engine/sessions/store/log_end.h"

#include <unistd.h>

#include <optional>

#include "engine/sessions/log/new_lines.h"
#include "engine/sessions/log/summary.h"

namespace zelk::sessions {
namespace {

bool is_turn_end(std::string_view kind) { return kind == "turn_committed" || kind == "turn_interrupted"; }

// Whether every line is there that may not have been synced. A turn's end was, once something stands behind
// it that waits for that: the next turn, or the session's end, which is written together with an
// interruption.
Result<bool> ends_whole(int file, uint64_t end) {
    BackwardLogReader lines(file, end);
    for (bool started = false, closed = false;;) {
        auto line = lines.previous();
        if (!line && line.error() == "Corrupt") return false;
        auto found = TRY(std::move(line));
        if (!found || (is_turn_end(found->kind) && (started || (closed && found->kind == "turn_committed"))))
            return true;
        started |= found->kind == "turn_started";
        closed |= found->kind == "closed";
    }
}

// The same from the start, over all damage: what ends here was synced.
Result<uint64_t> synced_end(int file, uint64_t size) {
    LogReader lines(file, 0, size);
    uint64_t synced = 0, turn_end = 0;
    bool committed = false;
    for (;;) {
        auto line = lines.next();
        if (!line && line.error() == "Corrupt") {
            bool more = TRY(lines.skip_damage());
            if (!more) return synced;
            continue;
        }
        auto found = TRY(std::move(line));
        if (!found) return synced;
        const uint64_t end = found->offset + found->length;
        if (found->offset == 0) synced = end;
        if (turn_end && (found->kind == "turn_started" || (found->kind == "closed" && committed)))
            synced = turn_end;
        if (is_turn_end(found->kind)) {
            turn_end = end;
            committed = found->kind == "turn_committed";
        }
    }
}

// Puts the lines behind a gap together again.
class Mend {
public:
    explicit Mend(LogSummary before) {
        if (before.origin.forked_from) lines_.fork_seq = before.origin.forked_from->seq;
        lines_.state = std::move(before.state);
    }

    uint64_t next_seq() const { return lines_.state.last_seq + 1; }
    void gap(uint64_t at) {
        if (!gap_ && lines_.text.empty()) lines_.offset = at;
        gap_ = true;
    }
    Result<void> take(const LogLine& line) {
        auto record = TRY(read_record(line.kind, line.members));
        if (!gap_ && lines_.text.empty()) {  // it stays where it is
            if (record) apply(lines_.state, *record, line.seq, line.offset, lines_.fork_seq);
            lines_.state.last_seq = line.seq;
            return {};
        }
        if (!record) return lines_.copy(line);
        if (std::holds_alternative<Snapshot>(*record) || is_of_lost_input(lines_.state, *record)) return {};
        const SessionState& state = lines_.state;
        if (auto* started = std::get_if<TurnStarted>(&*record)) {
            // The end of the turn before was synced: this is no power failure's work.
            if (state.open_turn || started->turn != state.last_turn + 1) return fail("Corrupt");
            gap_ = false;
        } else if (auto turn = turn_of(*record)) {
            if (!state.open_turn && *turn == state.last_turn + 1)
                TRY(lines_.add(TurnStarted{*turn}, line.ts, line.version));
            if (state.open_turn != turn) return fail("Corrupt");
            if (std::exchange(gap_, false))
                TRY(lines_.add(Item{"lines_lost", "{}", {}, *turn}, line.ts, line.version));
        }
        return lines_.add(*record, line.ts, line.version);
    }
    std::string text() { return std::move(lines_.text); }

private:
    NewLines lines_;
    bool gap_ = false;
};

Result<LogEnd> mend(int file, uint64_t size) {
    constexpr uint32_t kNewestVersion = 2;
    const uint64_t synced = TRY(synced_end(file, size));
    Mend mend(TRY(summarize_log(file, synced, true)));
    LogEnd log{.whole = synced, .rest = {}, .lost = true};
    LogReader lines(file, synced, size, mend.next_seq());
    for (bool gap = false;;) {
        auto line = lines.next();
        if (!line && line.error() != "Corrupt") return std::unexpected(line.error());
        if (!line || !*line) {  // the last line may stand right behind zeros
            bool more = TRY(lines.skip_damage());
            if (!more) break;
            gap = true;
            mend.gap(log.whole);
            continue;
        }
        const LogLine* found = &**line;
        if (found->version > kNewestVersion) return fail("UnsupportedVersion");
        if (auto taken = mend.take(*found); !taken)
            return taken.error() == "BadBody" ? fail("Corrupt") : std::unexpected(taken.error());
        if (!gap) log.whole = found->offset + found->length;
    }
    log.rest = mend.text();
    return log;
}

}  // namespace

Result<LogEnd> read_log_end(int file, uint64_t size) {
    auto end = last_line_end(file, size);
    if (!end && end.error() != "Corrupt") return std::unexpected(end.error());
    if (end) {
        bool whole = TRY(ends_whole(file, *end));
        // A killed process leaves half a line; zeros stand where there were more.
        char last = 1;
        const bool zeros = *end < size && ::pread(file, &last, 1, static_cast<off_t>(size - 1)) == 1 && !last;
        if (whole) return LogEnd{.whole = *end, .rest = {}, .lost = zeros};
    }
    auto mended = mend(file, size);
    if (mended || mended.error() != "Corrupt" || !end) return mended;
    // Older damage costs only those who read that far, as long as one can go on behind it.
    BackwardLogReader last(file, *end);
    for (int i = 0; i < 2; ++i) TRY(last.previous());
    return LogEnd{.whole = *end, .rest = {}};
}

}  // namespace zelk::sessions
