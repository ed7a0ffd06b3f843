#include "engine/server/history_pages.h"

#include <algorithm>
#include <iterator>

#include "base/trace/trace.h"
#include "engine/server/client.h"
#include "engine/server/replay.h"
#include "engine/sessions/load/rebuild.h"

namespace zelk::server {
namespace {

using sessions::LogReader;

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

    std::optional<Place> last_record() {
        sessions::BackwardLogReader lines(log_.file.get(), log_.end);
        auto line = lines.previous();
        if (!line || !*line) return std::nullopt;
        return Place{(*line)->offset, (*line)->seq};
    }

    bool is_record(Place place) {
        if (place.offset >= log_.end) return false;
        LogReader lines(log_.file.get(), place.offset, log_.end);
        auto line = lines.next();
        return line && *line && (*line)->seq == place.seq;
    }

    HistoryPage before(HistoryCursor from) {
        HistoryPage page;
        Updates updates;
        if (from.part) {
            auto piece = replay(from.offset, log_.end, from.part);
            if (!piece || piece->size() < from.part) return {.damaged = true};
            piece->resize(from.part);
            updates = std::move(*piece);
            updates.back().continues = false;
        }
        Place at{from.offset, from.seq};
        bool more = true;
        while (updates.size() < kMostUpdates) {
            auto start = turn_before(at);
            auto piece = start && *start ? replay((*start)->offset, at.offset, SIZE_MAX) : Result<Updates>();
            page.damaged = !start || !piece;
            more = start && *start && piece;
            if (!more) break;
            std::ranges::move(updates, std::back_inserter(*piece));
            updates = std::move(*piece);
            at = **start;
        }
        const size_t left_out = updates.size() - std::min(updates.size(), kMostUpdates);
        if (left_out || (more && at.offset > 0))
            page.next = HistoryCursor{at.offset, at.seq, left_out, from.end, from.end_seq};
        page.continues = !updates.empty() && updates.back().continues;
        for (Update& update : std::span(updates).subspan(left_out))
            page.updates.push_back(std::move(update.params));
        return page;
    }

private:
    // The turns that lie between the two places whole; no more once `enough` updates came of them.
    Result<Updates> replay(uint64_t start, uint64_t end, size_t enough) {
        Updates updates;
        std::string last_id;
        auto take = [&](std::string update, std::string_view message_id) {
            if (!updates.empty() && !message_id.empty() && message_id == last_id)
                updates.back().continues = true;
            last_id = message_id;
            updates.push_back({update_params(session_.setup.session_id, update)});
        };
        auto blob = [&](std::string_view digest) -> Result<std::string> {
            return std::string(*TRY(session_.store->read_blob(digest)));
        };
        LogReader lines(log_.file.get(), start, end);
        auto read =
            sessions::rebuild_conversation(lines, blob, [&](sessions::StoredEntry entry) -> Result<void> {
                if (auto* turn = std::get_if<Turn>(&entry.entry))
                    replay_turn(*turn, entry.broken_off, session_, take);
                if (updates.size() >= enough) return fail("PageFull");
                return {};
            });
        if (!read && read.error() != "PageFull") return std::unexpected(read.error());
        return updates;
    }

    // A turn that went on with a broken one begins where that one did.
    Result<std::optional<Place>> turn_before(Place place) {
        sessions::BackwardLogReader lines(log_.file.get(), place.offset);
        bool continued = false;
        while (auto line = TRY(lines.previous())) {
            if (line->kind == "item" && line->members.substr(0, 80).contains(R"("turn_continued")"))
                continued = true;
            if (line->kind == "turn_started" && !std::exchange(continued, false))
                return Place{line->offset, line->seq};
        }
        return std::nullopt;
    }

    const agent::AgentSession& session_;
    sessions::StoredLog log_;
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
    if (cursor.seq < 1 || cursor.seq > cursor.end_seq || cursor.end < cursor.offset) return std::nullopt;
    return cursor;
}

HistoryPage newest_page(const agent::AgentSession& session) {
    auto log = sessions::open_log(*sessions::SessionStore::of_home(), session.setup.session_id);
    if (!log) return {.damaged = log.error() != "NotFound"};  // a new session has none yet
    const uint64_t size = log->end;
    Pages pages(session, std::move(*log));
    auto last = pages.last_record();
    if (!last) return {.damaged = size > 0};
    return pages.before({.offset = size, .seq = last->seq + 1, .end = last->offset, .end_seq = last->seq});
}

HistoryPage page_before(const HistoryCursor& cursor, const agent::AgentSession& session) {
    auto log = sessions::open_log(*sessions::SessionStore::of_home(), session.setup.session_id);
    if (!log) return {.damaged = true};
    Pages pages(session, std::move(*log));
    if (!pages.is_record({cursor.end, cursor.end_seq}) || !pages.is_record({cursor.offset, cursor.seq})) {
        trace("acp", "the log doesn't have what a history cursor names");
        return {.damaged = true};
    }
    return pages.before(cursor);
}

}  // namespace zelk::server
