/*
 * Rebuilds a stored session from its log, either as the history a model goes on with, as its last
 * few entries, or as a title for a list. load_history picks the byte where reading begins, puts
 * the last compaction's summary in front, and lets rebuild_conversation hand over the turns behind
 * that byte one at a time. load_last_entries goes the other way, from the end of the log
 * backwards, and stops as soon as it has enough. Both read blobs through a ReadBlob made by
 * blobs_of, which refers to the caller's log and folder, so these must outlive it.
 */
#include "engine/sessions/load/history.h"

#include <iterator>
#include <utility>

#include "base/process/heap.h"
#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/sessions/load/turn_pages.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/store/blobs.h"

namespace zelk::sessions {
namespace {

// Where the turn begins in the log, looked for backwards: what a compaction keeps is near it.
Result<std::optional<uint64_t>> find_turn_start(const StoredLog& log, uint64_t before, uint64_t turn) {
    BackwardLogReader lines(log.file.get(), before);
    while (auto line = TRY(lines.previous())) {
        // Turn numbers fall on the way back, so the first smaller number proves that the wanted
        // turn has no start before the offset. Looking for turn 7, the search passes 9 and 8,
        // returns at 7, and gives up at 6 without reading on to the start of the log.
        if (line->kind != "turn_started") continue;
        auto record = TRY(read_record(line->kind, line->members));
        uint64_t number = std::get<TurnStarted>(*record).turn;
        if (number == turn) return line->offset;
        if (number < turn) break;
    }
    return std::nullopt;
}

Result<CompactionRecord> read_compaction_at(const StoredLog& log, uint64_t offset) {
    LogReader lines(log.file.get(), offset, log.end);
    auto line = TRY(lines.next());
    if (!line || line->kind != "compacted")
        return fail("InvalidSessionFormat", "there is no compaction where the log should have one");
    auto record = TRY(read_record(line->kind, line->members));
    return read_compaction(std::move(std::get<Compacted>(*record).json));
}

// The blobs folder is opened at the first digest asked for and kept in the caller's variable, so a
// log without blobs never needs the folder, and later reads use the one that is open.
ReadBlob blobs_of(const StoredLog& log, Folder& blobs) {
    return [&](std::string_view digest) -> Result<std::string> {
        if (!blobs) blobs = TRY(log.folder.folder("blobs"));
        return read_blob(blobs, digest);
    };
}

}  // namespace

Result<StoredHistory> load_history(SessionStore& store, std::string_view id, const SessionState& state) {
    StoredLog log = TRY(open_log(store, id));
    Folder blobs;
    ReadBlob read = blobs_of(log, blobs);

    StoredHistory history;
    // Without a compaction the whole log is read, from byte 0.
    uint64_t start = 0;
    CompactionRecord cut;
    if (state.compaction_offset) {
        start = *state.compaction_offset;
        cut = TRY(read_compaction_at(log, start));
        if (cut.keep_from_turn) {
            auto from = TRY(find_turn_start(log, start, *cut.keep_from_turn));
            if (from) {
                // The kept turn begins before the compaction, so the reading that starts here
                // comes past the compaction's own line again; take() drops it there, since its
                // summary is already the first entry.
                start = *from;
            } else {
                trace("session",
                      "event=sessions_v2_given_up_start_read session={} turn={} keep_from={} tool_steps={} "
                      "steering={}",
                      id, state.last_turn, *cut.keep_from_turn, cut.keep_tool_steps, cut.keep_steering);
                // Reading now begins at the compaction itself. With the turn still set, take()
                // would cut the start off the first turn behind the compaction, which was never
                // part of the cut.
                cut.keep_from_turn.reset();
            }
        }
        CompactedSummary summary{.summary = std::move(cut.summary),
                                 .removed_turns = cut.removed_turn_count,
                                 .compaction_count = cut.compaction_count};
        // Nothing of the user's is missing from the history only if the compaction removed no
        // turns.
        summary.root_user_messages_complete = summary.permission_feedback_complete = !summary.removed_turns;
        history.entries.push_back(std::make_shared<const HistoryEntry>(std::move(summary)));
    }

    HeapGrowth growth(3 * (log.end - start));  // outputs are kept whole and as previews
    LogReader lines(log.file.get(), start, log.end);
    auto take = [&](StoredEntry stored) -> Result<void> {
        auto* turn = std::get_if<Turn>(&stored.entry);
        if (!turn) return {};  // a compaction: the last one is all that counts
        StoredHistory::Place place{.turn = stored.turn};
        // Just the first turn can be cut: it is where the kept part begins, and the later ones are
        // whole. Despite their names, the two counts say how much of that turn's beginning goes.
        // With a count of 3 and a turn of 5 steps, steps_gone becomes 3, so the first step left is
        // the log's fourth.
        if (history.turns.empty() && cut.keep_from_turn && (cut.keep_tool_steps || cut.keep_steering)) {
            if (stored.turn != *cut.keep_from_turn)
                trace("session",
                      "event=sessions_v2_compaction_cut_superseded session={} cut_turn={} first_kept_turn={} "
                      "tool_steps={} steering={}",
                      id, *cut.keep_from_turn, stored.turn, cut.keep_tool_steps, cut.keep_steering);
            // The turn that took a superseded one's place may begin behind the cut: then it stays whole.
            if (turn->execution.tool_steps.size() >= cut.keep_tool_steps) {
                *turn = without_start(*turn, cut.keep_tool_steps, cut.keep_steering);
                place.steps_gone = cut.keep_tool_steps;
                place.steering_gone = cut.keep_steering;
            }
        }
        history.turns.push_back(place);
        history.lost += stored.lost;
        // Each turn overwrites these three, so in the end they speak of the last turn alone, while
        // lost adds up over all of them.
        history.broken_off = stored.broken_off;
        history.crashes = stored.broken_off ? stored.crashes : 0;
        history.recovery = stored.broken_off ? std::move(stored.recovery) : std::string();
        // The entry is moved last, because turn points into it.
        history.entries.push_back(std::make_shared<const HistoryEntry>(std::move(stored.entry)));
        return {};
    };
    TRY(rebuild_conversation(lines, read, take));
    return history;
}

Result<LastEntries> load_last_entries(const StoredLog& log, const SessionState& state, size_t count) {
    // Starts from the totals of the whole session; the entries that are returned are taken off
    // again at the end.
    LastEntries last{.turns = state.ended_turns()};
    if (state.compaction_offset)
        last.compactions = TRY(read_compaction_at(log, *state.compaction_offset)).compaction_count;
    Folder blobs;
    const ReadBlob read = blobs_of(log, blobs);
    // One turn is asked for at a time, and each page ends where the one after it begins. Older
    // pages go in at the front, which keeps the entries in the order of the log.
    for (uint64_t end = log.end; end > 0 && last.entries.size() < count;) {
        auto page = TRY(turns_before(log, read, end, 1, Cancel::never()));
        if (page.damaged) return fail("Corrupt");
        last.entries.insert(last.entries.begin(), std::make_move_iterator(page.entries.begin()),
                            std::make_move_iterator(page.entries.end()));
        end = page.begin;
    }
    // A page can bring more entries than were still needed, and the surplus is the oldest. With 4
    // entries and a count of 3, one goes from the front; with 2 entries, the minimum makes it 0
    // instead of wrapping round.
    const size_t extra = last.entries.size() - std::min(last.entries.size(), count);
    last.entries.erase(last.entries.begin(), last.entries.begin() + static_cast<ptrdiff_t>(extra));
    for (const StoredEntry& entry : last.entries) {
        uint64_t& kind = std::holds_alternative<Turn>(entry.entry) ? last.turns : last.compactions;
        // With 10 turns and 2 compactions in all, and 2 turns and 1 compaction returned, 8 and 1
        // are left and before is 9. The minimum stops a count at zero.
        kind -= std::min<uint64_t>(kind, 1);
    }
    last.before = last.turns + last.compactions;
    return last;
}

ShownTitle title_from(const History& history) {
    // A summary at the front has no prompt and is passed over. A history without turns gets the
    // title of an empty prompt.
    for (const auto& entry : history)
        if (auto* turn = std::get_if<Turn>(entry.get())) return title_from(turn->user);
    return title_from(UserContent());
}

ShownTitle title_from(const UserContent& prompt) {
    // In bytes, for the title and for the preview. A line is redacted while it is up to four times
    // as long, and cut to this size only afterwards, so that a secret across the limit is still
    // seen whole.
    constexpr size_t kMost = 240;
    if (prompt.text.empty() && !prompt.images.empty()) return {"Image session", "", false};
    if (!is_utf8(prompt.text)) return {"Untitled session", "", false};

    ShownTitle shown{.from_text = true};
    size_t lines = 0;
    for (std::string_view written : split(prompt.text, '\n')) {
        written = trim(written);
        if (written.empty()) continue;
        // Lists, notifications and the title bars of terminals show it.
        const std::string line = redact_secrets(written.substr(0, safe_cut(written, 4 * kMost)));
        // The first line that isn't blank gives the title, with its white space collapsed, and the
        // start of the preview, as it was written. If it had to be cut, the preview ends there.
        if (++lines == 1) {
            shown.title = utf8_prefix(collapse_white_space(line), kMost);
            shown.preview = utf8_prefix(line, kMost);
            if (shown.preview.size() < line.size()) break;
        } else {
            // A second line needs room for the line break and at least one byte. At 238 bytes both
            // fit and make 240; at 239 the break alone would fill the preview. No third line is
            // looked at.
            if (shown.preview.size() > kMost - 2) break;
            shown.preview += '\n';
            shown.preview += utf8_prefix(line, kMost - shown.preview.size());
            break;
        }
    }
    if (!lines) shown = {"Untitled session", "", false};
    return shown;
}

}  // namespace zelk::sessions
