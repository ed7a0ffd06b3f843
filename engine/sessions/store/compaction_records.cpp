#include "engine/sessions/store/compaction_records.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/writer.h"

namespace zelk::sessions {
namespace {

Result<json::Document> read_table(const ReadBlob& read_blob, std::string_view setting) {
    auto value = TRY(json::Document::parse(std::string(setting)));
    std::string text = TRY(read_blob(value["map"].text()));
    return json::Document::parse(std::move(text));
}

}  // namespace

Result<void> put_compaction_records(DurableSession& session, const NamedTexts& records) {
    if (records.empty()) return {};
    std::vector<std::string> blobs;
    for (const auto& [name, bytes] : records) blobs.push_back(TRY(session.put_blob(bytes)));
    std::string table;
    json::Writer writer(table, json::Writer::Style::store);
    writer.begin_object();
    if (auto setting = session.setting(SessionSettingKey::compaction_records)) {
        auto before =
            TRY(read_table([&](std::string_view blob) { return session.read_blob(blob); }, *setting));
        for (const auto& [other, value] : before.root().members())
            if (std::ranges::find(records, other, &NamedTexts::value_type::first) == records.end())
                writer.member(other, value.text());
    }
    for (size_t i = 0; i < records.size(); ++i) writer.member(records[i].first, blobs[i]);
    writer.end_object();
    std::string map = TRY(session.put_blob(table));
    blobs.push_back(map);
    SettingChanged changed{SessionSettingKey::compaction_records, R"({"map":")" + map + R"("})",
                           std::move(blobs)};
    TRY(session.append({std::move(changed)}));
    return {};
}

Result<NamedTexts> list_compaction_records(const ReadBlob& read_blob, std::string_view setting) {
    auto table = TRY(read_table(read_blob, setting));
    NamedTexts records;
    for (const auto& [name, digest] : table.root().members()) records.emplace_back(name, digest.text());
    return records;
}

Result<std::string> find_compaction_record(const ReadBlob& read_blob, std::string_view setting,
                                           std::string_view name) {
    auto table = TRY(read_table(read_blob, setting));
    auto digest = table[name].string();
    if (!digest) return fail("NotFound");
    return std::string(*digest);
}

}  // namespace zelk::sessions
