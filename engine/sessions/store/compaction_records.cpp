/*
 * Keeps named compaction records in a chain of tables, each a blob that names its records' digests
 * and the table before it. The session's setting holds the digest of the newest table, and all
 * lookups walk from there to older ones, so a newer record hides an older one of the same name.
 * Putting records writes their blobs, then a new table, and last the setting that makes them
 * visible.
 */
#include "engine/sessions/store/compaction_records.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"

namespace zelk::sessions {
namespace {

// Stands among the record names in a table's object and is reserved there: read_table takes its
// value for the link to the older table.
constexpr std::string_view kBefore = "before";

// A table holds the records since another one, whose blob it names; so none is written again and again.
struct Table {
    NamedTexts records;  // names and digests
    std::string before;
};

// One that is lost counts as empty: it costs its records, not those to come.
Result<Table> read_table(const ReadBlob& read_blob, std::string_view blob) {
    auto text = read_blob(blob);
    // Lack of memory says nothing about the blob, so it is passed on; taken for a loss, it would
    // make the next put drop the older tables.
    if (!text && text.error() == "OutOfMemory") return std::unexpected(text.error());
    auto document = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
    Table table;
    if (!document) {
        trace("session", "the compaction records of {} are lost: {}", blob, document.error().name);
        return table;
    }
    for (const auto& [name, value] : document->root().members()) {
        if (name == kBefore)
            table.before = value.text();
        else
            table.records.emplace_back(name, value.text());
    }
    return table;
}

Result<std::string> last_table(std::string_view setting) {
    auto value = TRY(json::Document::parse(std::string(setting)));
    return std::string(value["map"].text());
}

}  // namespace

Result<void> put_compaction_records(DurableSession& session, const NamedTexts& records) {
    if (records.empty()) return {};
    Table table;
    std::vector<std::string> blobs;
    // All new blobs are also listed in the setting's record, which makes them reachable from the
    // log.
    for (const auto& [name, bytes] : records) {
        blobs.push_back(TRY(session.put_blob(bytes)));
        table.records.emplace_back(name, blobs.back());
    }
    if (auto setting = session.setting(SessionSettingKey::compaction_records))
        table.before = TRY(last_table(*setting));
    // Small ones are joined: each record is written a few times, and few tables are read to find one.
    auto read = [&](std::string_view blob) { return session.read_blob(blob); };
    while (!table.before.empty()) {
        Table before = TRY(read_table(read, table.before));
        // A table more than twice as big stays as it is and is linked. With 3 new records one of 6
        // is joined, which makes 9; the next is joined up to 18, and at 19 the loop stops.
        if (before.records.size() > 2 * table.records.size()) break;
        // The newer record wins, so the old one of the same name goes before the tables are
        // joined.
        std::erase_if(before.records, [&](const auto& old) {
            return std::ranges::find(table.records, old.first, &NamedTexts::value_type::first) !=
                   table.records.end();
        });
        // Older records go in front, which keeps the table in order of age.
        table.records.insert(table.records.begin(), std::make_move_iterator(before.records.begin()),
                             std::make_move_iterator(before.records.end()));
        table.before = std::move(before.before);
    }
    std::string text;
    json::Writer writer(text, json::Writer::Style::store);
    writer.begin_object();
    for (const auto& [name, digest] : table.records) writer.member(name, digest);
    if (!table.before.empty()) writer.member(kBefore, table.before);
    writer.end_object();
    std::string map = TRY(session.put_blob(text));
    blobs.push_back(map);
    // The digest is plain hex, so it needs no escaping in the JSON.
    SettingChanged changed{SessionSettingKey::compaction_records, R"({"map":")" + map + R"("})",
                           std::move(blobs)};
    TRY(session.append({std::move(changed)}));
    return {};
}

Result<NamedTexts> list_compaction_records(const ReadBlob& read_blob, std::string_view setting) {
    NamedTexts records;
    std::set<std::string> seen;
    for (std::string blob = TRY(last_table(setting)); !blob.empty();) {
        Table table = TRY(read_table(read_blob, blob));
        // Tables come newest first, so a name seen already belongs to an outdated record.
        std::erase_if(table.records, [&](const auto& record) { return !seen.insert(record.first).second; });
        records.insert(records.begin(), std::make_move_iterator(table.records.begin()),
                       std::make_move_iterator(table.records.end()));
        blob = std::move(table.before);
    }
    return records;
}

Result<std::string> find_compaction_record(const ReadBlob& read_blob, std::string_view setting,
                                           std::string_view name) {
    for (std::string blob = TRY(last_table(setting)); !blob.empty();) {
        Table table = TRY(read_table(read_blob, blob));
        auto found = std::ranges::find(table.records, name, &NamedTexts::value_type::first);
        // The first hit is the newest record of that name; older tables needn't be read.
        if (found != table.records.end()) return std::move(found->second);
        blob = std::move(table.before);
    }
    return fail("NotFound");
}

}  // namespace zelk::sessions
