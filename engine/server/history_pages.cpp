/*
 * Serves a session's stored history in pages of session/update parameters, from the newest back to
 * the oldest. newest_page starts behind the last record, and page_before starts at a cursor once
 * it has found that the log still has the records it names. Both open the log anew and let
 * Pages::before walk back turn by turn, replaying each one into updates. Nothing is kept here
 * between two pages: all that the next one needs is in the cursor.
 */
#include "engine/server/history_pages.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/trace/trace.h"
#include "engine/server/client.h"
#include "engine/server/replay.h"
#include "engine/sessions/load/turn_pages.h"

namespace zelk::server {
namespace {

using sessions::LogReader;

// A page is cut at this count even in the middle of a turn; the cursor's part then says how much
// of that turn is still to come.
constexpr size_t kMostUpdates = 256;

struct Update {
    std::string params;
    bool continues{};
};
using Updates = std::vector<Update>;

struct Place {
    uint64_t offset{}, seq{};
};

class Pages {
public:
    Pages(const agent::AgentSession& session, sessions::StoredLog log)
        : session_(session), log_(std::move(log)) {}

    // Nothing if the log is empty or its last line can't be read; newest_page tells the two apart
    // by the log's size.
    std::optional<Place> last_record() {
        sessions::BackwardLogReader lines(log_.file.get(), log_.end);
        auto line = lines.previous();
        if (!line || !*line) return std::nullopt;
        return Place{(*line)->offset, (*line)->seq};
    }

    // A record counts as the same only if its sequence number is found at the same offset. Records
    // added later don't disturb this, a rewritten log does.
    bool is_record(Place place) { return place.offset < log_.end && seq_at(place.offset) == place.seq; }

    HistoryPage before(HistoryCursor from) {
        HistoryPage page;
        Updates updates;
        // The turn at from.offset was sent in part. It is replayed from its start, and only its
        // first part updates are kept, as the later ones went out before.
        if (from.part) {
            auto turn = sessions::turns_from(log_, blobs_, from.offset, 1, Cancel::never());
            updates = turn ? updates_of(turn->entries) : Updates();
            // Also catches a turn that couldn't be read, which leaves no updates at all.
            if (updates.size() < from.part) return {.damaged = true};
            updates.resize(from.part);
            updates.back().continues = false;
        }
        Place at{from.offset, from.seq};
        // Takes whole turns until there is enough, so the count can pass 256, but only by updates
        // of the oldest turn taken.
        while (updates.size() < kMostUpdates && at.offset > 0) {
            auto turn = sessions::turns_before(log_, blobs_, at.offset, 1, Cancel::never());
            page.damaged = !turn || turn->damaged;
            // What was gathered from newer turns is still returned, marked as damaged and without
            // a next cursor.
            if (page.damaged) break;
            Updates piece = updates_of(turn->entries);
            // The older turn goes in front, which keeps the updates oldest first.
            std::ranges::move(updates, std::back_inserter(piece));
            updates = std::move(piece);
            at = {turn->begin, turn->begin > 0 ? seq_at(turn->begin) : 0};
        }
        // With 200 updates gathered and an older turn of 100, there are 300: the first 44 are left
        // out, the page gets the other 256, and the next cursor names that turn with a part of 44.
        const size_t left_out = updates.size() - std::min(updates.size(), kMostUpdates);
        if (left_out || (!page.damaged && at.offset > 0))
            page.next = HistoryCursor{at.offset, at.seq, left_out, from.end, from.end_seq};
        page.continues = !updates.empty() && updates.back().continues;
        for (Update& update : std::span(updates).subspan(left_out))
            page.updates.push_back(std::move(update.params));
        return page;
    }

private:
    // Entries other than turns are passed over. The replay hands its updates to take, and the
    // exchange empties the list for the next turn.
    Updates updates_of(const std::vector<sessions::StoredEntry>& entries) {
        replay_.forget_works();  // pages are read backwards
        for (const sessions::StoredEntry& entry : entries)
            if (const auto* turn = std::get_if<Turn>(&entry.entry)) replay_.turn(*turn, entry.broken_off);
        return std::exchange(replayed_, {});
    }
    // Two updates in a row with the same message id are pieces of one message, so the earlier is
    // marked. The check for an empty list keeps the last id of another turn out of this.
    void take(std::string_view update, std::string_view message_id) {
        if (!replayed_.empty() && !message_id.empty() && message_id == last_id_)
            replayed_.back().continues = true;
        last_id_ = message_id;
        replayed_.push_back({update_params(session_.setup.session_id, update)});
    }

    // 0 stands for a record that can't be read. read_cursor refuses numbers below 1, so 0 never
    // matches a cursor that came through it.
    uint64_t seq_at(uint64_t offset) {
        LogReader lines(log_.file.get(), offset, log_.end);
        auto line = lines.next();
        return line && *line ? (*line)->seq : 0;
    }

    const sessions::ReadBlob blobs_ = [this](std::string_view digest) -> Result<std::string> {
        return std::string(*TRY(session_.store->read_blob(digest)));
    };
    const agent::AgentSession& session_;
    sessions::StoredLog log_;
    Updates replayed_;
    std::string last_id_;  // of the message in the last of them
    // Its callback and blobs_ hold this, so a Pages must stay where it was made.
    Replay replay_{session_, [this](const std::string& update, std::string_view id) { take(update, id); }};
};

}  // namespace

void write_cursor(json::Writer& out, const HistoryCursor& cursor) {
    out.begin_object()
        .member("offset", cursor.offset)
        .member("seq", cursor.seq)
        .member("part", cursor.part)
        .member("end", cursor.end)
        .member("endSeq", cursor.end_seq)
        .end_object();
}

// With exactly five members and each of the five names required, there is no room for an unknown
// one. A number above INT64_MAX is refused.
std::optional<HistoryCursor> read_cursor(json::Value value) {
    HistoryCursor cursor;
    const std::pair<std::string_view, uint64_t*> members[] = {{"offset", &cursor.offset},
                                                              {"seq", &cursor.seq},
                                                              {"part", &cursor.part},
                                                              {"end", &cursor.end},
                                                              {"endSeq", &cursor.end_seq}};
    if (!value.is(json::Kind::object) || value.size() != std::size(members)) return std::nullopt;
    for (auto& [name, member] : members) {
        auto number = value[name].unsigned_();
        if (!number || *number > INT64_MAX) return std::nullopt;
        *member = *number;
    }
    // The turn can't lie behind the last record: offset is at most end, and seq runs from 1 to
    // end_seq.
    if (cursor.seq < 1 || cursor.seq > cursor.end_seq || cursor.end < cursor.offset) return std::nullopt;
    return cursor;
}

HistoryPage newest_page(const agent::AgentSession& session) {
    auto log = sessions::open_log(*sessions::SessionStore::of_home(), session.setup.session_id);
    if (!log) return {.damaged = log.error() != "NotFound"};  // a new session has none yet
    // Read before the log is moved into pages.
    const uint64_t size = log->end;
    Pages pages(session, std::move(*log));
    auto last = pages.last_record();
    if (!last) return {.damaged = size > 0};
    // Points just behind the last record. In a log of 5,000 bytes whose last record is number 12
    // at 4,800, the offset is 5,000 and seq 13, with 4,800 and 12 as the end.
    return pages.before({.offset = size, .seq = last->seq + 1, .end = last->offset, .end_seq = last->seq});
}

HistoryPage page_before(const HistoryCursor& cursor, const agent::AgentSession& session) {
    auto log = sessions::open_log(*sessions::SessionStore::of_home(), session.setup.session_id);
    // Unlike in newest_page, a log that isn't there is damage too, because a cursor can only come
    // from one that was.
    if (!log) return {.damaged = true};
    Pages pages(session, std::move(*log));
    if (!pages.is_record({cursor.end, cursor.end_seq}) || !pages.is_record({cursor.offset, cursor.seq})) {
        trace("acp", "the log doesn't have what a history cursor names");
        return {.damaged = true};
    }
    return pages.before(cursor);
}

}  // namespace zelk::server
