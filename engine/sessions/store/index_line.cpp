/*
 * Turns index records into lines of JSON and back, and folds a text of such lines into one entry
 * per session. IndexTable::read cuts the text at line ends, lets several threads parse the pieces
 * with read_record, and then applies the records on one thread in file order, since a later line
 * overrides or adds to an earlier one. write_index_line is the counterpart of read_record: a
 * member added to one has to be handled in the other, or it is lost when the entry is next
 * written.
 */
#include "engine/sessions/store/index_line.h"

#include <algorithm>
#include <atomic>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/workers.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "engine/sessions/log/fields.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/words.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {
namespace {

// Keeps the value as JSON text, escapes included, so that write_entry can put it back without
// decoding it.
std::optional<std::string> raw(const Fields& fields, std::string_view key) {
    auto json = fields.raw(key);
    return json ? std::optional(std::string(*json)) : std::nullopt;
}

// Wants one number for each slot of the array: [0,4,0,0,0] passes, while four numbers, six numbers
// or a missing member give BadBody.
Result<std::array<uint64_t, 5>> read_opened(const Fields& fields) {
    std::string_view list = fields.raw("opened").value_or("");
    if (!list.starts_with('[') || !list.ends_with(']')) return fail("BadBody");
    std::array<uint64_t, 5> opened{};
    size_t host = 0;
    for (std::string_view time : split(list.substr(1, list.size() - 2), ',')) {
        time = trim(time);
        // Stands before the write below, so that a sixth number fails instead of landing behind
        // the array.
        if (host == opened.size()) return fail("BadBody");
        const auto ms = read_number<uint64_t>(time);
        if (!ms) return fail("BadBody");
        opened[host++] = *ms;
    }
    return host == opened.size() ? Result<std::array<uint64_t, 5>>(opened) : fail("BadBody");
}

// Reads a put without its id, which read_record has already taken. Members that write_entry may
// leave out are optional here.
Result<IndexEntry> read_entry(const Fields& fields) {
    IndexEntry entry;
    entry.role = TRY(fields.need_word("role", kRoleWords));
    entry.host = TRY(fields.need_word("host", kHostWords));
    entry.workspace = TRY(fields.need_text("workspace"));
    entry.origin = TRY(fields.text("origin"));
    entry.parent = TRY(fields.text("parent"));
    entry.title_json = raw(fields, "title");
    entry.language_json = raw(fields, "language");
    entry.created = TRY(fields.need_number("created"));
    entry.updated = TRY(fields.need_number("updated"));
    entry.turns = TRY(fields.need_number("turns"));
    entry.opened = TRY(read_opened(fields));
    entry.lost_turns = TRY(fields.number("lost_turns")).value_or(0);
    auto size = TRY(fields.number("log")), mtime = TRY(fields.number("log_mtime"));
    // Size and time identify the log together; one without the other tells nothing, so the line
    // counts as damaged.
    if (size.has_value() != mtime.has_value()) return fail("BadBody");
    // Earlier versions meant other things by `updated` and `turns`: such an entry is out of date.
    auto updated_key = TRY(fields.text("updated_key")), turns_key = TRY(fields.text("turns_key"));
    // Without both markers log_size and log_mtime stay 0, which is how the entry shows that it
    // doesn't match its log. Its other members are kept.
    if (updated_key == "message" && turns_key == "ended") {
        entry.log_size = size.value_or(0);
        entry.log_mtime = mtime.value_or(0);
    }
    return entry;
}

Result<IndexRecord> read_record(std::string_view line) {
    auto body = TRY(check_line(line));
    if (!body.starts_with('{')) return fail("BadBody");
    auto fields = TRY(Fields::split(body.substr(1)));
    auto op = TRY(fields.need_text("op"));
    IndexRecord record;
    record.id = TRY(fields.need_text("id"));
    // Checked for all three kinds of record, before the id can become a key of the table.
    if (!is_session_id(record.id)) return fail("BadBody");
    if (op == "put") {
        record.what = TRY(read_entry(fields));
    } else if (op == "opened") {
        IndexOpened opened;
        opened.host = TRY(fields.need_word("host", kHostWords));
        opened.ts = TRY(fields.need_number("ts"));
        record.what = opened;
    } else if (op == "del") {
        uint64_t ts = TRY(fields.need_number("ts"));
        record.what = IndexDeleted{ts};
    } else {
        return fail("BadBody");
    }
    return record;
}

// Both markers at the end are written each time, because read_entry ignores the log's size and
// time without them. lost_turns is left out when 0, which is also what its absence is read as.
void write_entry(json::Writer& writer, const IndexEntry& entry) {
    writer.member("role", word(entry.role))
        .member("host", word(entry.host))
        .member("workspace", entry.workspace);
    if (entry.origin) writer.member("origin", *entry.origin);
    if (entry.title_json) writer.key("title").raw(*entry.title_json);
    if (entry.language_json) writer.key("language").raw(*entry.language_json);
    if (entry.parent) writer.member("parent", *entry.parent);
    writer.member("created", entry.created).member("updated", entry.updated).member("turns", entry.turns);
    writer.key("opened").begin_array();
    for (uint64_t at : entry.opened) writer.value(at);
    writer.end_array().member("log", entry.log_size).member("log_mtime", entry.log_mtime);
    writer.member("updated_key", "message").member("turns_key", "ended");
    if (entry.lost_turns) writer.member("lost_turns", entry.lost_turns);
}

}  // namespace

Result<void> write_index_line(std::string& out, const IndexRecord& record) {
    // The line is appended to what `out` already holds, so finish_line has to know where this one
    // begins.
    const size_t start = out.size();
    json::Writer writer(out, json::Writer::Style::store);
    // The numbers follow the order of the alternatives in IndexRecord::what; reordering the
    // variant would write the wrong op.
    writer.begin_object().member("op", record.what.index() == 0   ? "put"
                                       : record.what.index() == 1 ? "opened"
                                                                  : "del");
    writer.member("id", record.id);
    if (auto* entry = std::get_if<IndexEntry>(&record.what))
        write_entry(writer, *entry);
    else if (auto* opened = std::get_if<IndexOpened>(&record.what))
        writer.member("host", word(opened->host)).member("ts", opened->ts);
    else
        writer.member("ts", std::get<IndexDeleted>(record.what).ts);
    return finish_line(out, start);  // with the closing brace
}

IndexTable IndexTable::read(std::string_view text) {
    // Long ones are read by several threads, a piece each time.
    constexpr size_t kPiece = 128 << 10;
    struct Piece {
        std::string_view text;
        std::vector<IndexRecord> records;
        size_t bad_lines = 0;
    };
    std::vector<Piece> pieces;
    // Drops a last line that has no line feed yet. Without any line feed rfind gives npos, npos +
    // 1 is 0, and nothing is left to read.
    for (text = text.substr(0, text.rfind('\n') + 1); !text.empty();) {
        // A piece goes on to the first line feed at or behind kPiece, so no line is split: with
        // one at 131,080 the piece has 131,081 bytes. The search can't fail, as the text ends with
        // a line feed.
        const size_t end = text.size() > kPiece ? text.find('\n', kPiece) + 1 : text.size();
        pieces.push_back({.text = text.substr(0, end), .records = {}});
        text.remove_prefix(end);
    }
    // Hands each piece to one worker, which then alone writes to that piece's records and count;
    // no lock is needed as long as `pieces` doesn't grow meanwhile.
    std::atomic<size_t> next = 0;
    const size_t workers = std::min<size_t>({pieces.size(), processor_count(), 4});
    run_workers(static_cast<unsigned>(std::max<size_t>(workers, 1)), [&](unsigned) {
        for (size_t i; (i = next++) < pieces.size();)
            for (std::string_view rest = pieces[i].text; !rest.empty();) {
                const size_t feed = rest.find('\n');
                auto record = read_record(rest.substr(0, feed + 1));
                if (record)
                    pieces[i].records.push_back(*std::move(record));
                else
                    ++pieces[i].bad_lines;
                rest.remove_prefix(feed + 1);
            }
    });
    IndexTable table;
    // Going through the pieces in their order restores the order of the lines, whichever worker
    // was done first. applied_lines counts what could be read, even an "opened" that apply
    // ignores.
    for (Piece& piece : pieces) {
        table.applied_lines += piece.records.size();
        table.bad_lines += piece.bad_lines;
        for (IndexRecord& record : piece.records) table.apply(std::move(record));
    }
    return table;
}

void IndexTable::apply(IndexRecord record) {
    // For a new id the place is that of the entry about to be appended, so the id must either get
    // its entry below or be erased again.
    auto [place, is_new] = places_.try_emplace(record.id, entries_.size());
    // An opening alone has no workspace or times to show, so it makes no entry for an unknown
    // session.
    if (std::holds_alternative<IndexOpened>(record.what) && is_new) {
        places_.erase(place);
        return;
    }
    if (is_new) entries_.emplace_back().id = record.id;
    IndexEntry& entry = entries_[place->second];
    if (auto* opened = std::get_if<IndexOpened>(&record.what)) {
        uint64_t& last = entry.opened[static_cast<size_t>(opened->host)];
        // Lines may come out of order; an older time doesn't replace a newer one.
        last = std::max(last, opened->ts);
    } else if (auto* deleted = std::get_if<IndexDeleted>(&record.what)) {
        // A deletion is kept even for an unknown session, so that a put that comes later is
        // refused.
        if (is_new) entry.created = entry.updated = deleted->ts;
        entry.deleted = true;
    } else if (!entry.deleted) {
        auto& put = std::get<IndexEntry>(record.what);
        // A put replaces the whole entry, but its writer may not know of each opening. With 9 in
        // the table and 0 in the put, 9 stays.
        for (size_t host = 0; host < entry.opened.size(); ++host)
            put.opened[host] = std::max(put.opened[host], entry.opened[host]);
        entry = std::move(put);
        // The move has just overwritten the id with the put's own, which read_entry leaves empty.
        entry.id = std::move(record.id);
        entry.deleted = false;
    }
}

// Finds deleted sessions too, so callers have to look at `deleted`. The pointer holds only until
// apply adds another entry, which may move them all.
const IndexEntry* IndexTable::find(std::string_view id) const {
    auto place = places_.find(std::string(id));
    return place == places_.end() ? nullptr : &entries_[place->second];
}

}  // namespace zelk::sessions
