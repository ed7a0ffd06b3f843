/*
 * Turns the steps of a turn into batches of records for the session's log. begin() writes the
 * opening records, add() appends what comes later, and commit() and interrupt() put their closing
 * record last and pass the batch to add(). Before it appends, add() has shorten_items() store long
 * JSON as blobs, and fetch_item_json() is the way back. Which turn is open, and its number, is
 * known to the session and not to the writer.
 */
#include "engine/sessions/store/turn_writer.h"

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kBlobReference = R"({"$blob":")";  // 64 digits and `"}` follow

// Longer, not as long: an item of exactly 262144 bytes stays inline here and in shorten_items(),
// and the two must agree.
bool any_long(const std::vector<Record>& records) {
    for (const Record& record : records)
        if (auto* item = std::get_if<Item>(&record); item && item->json.size() > kInlineBytes) return true;
    return false;
}

std::string continued_json(const TurnWriter::Opening& opening) {
    std::string json;
    json::Writer writer(json);
    writer.begin_object();
    if (opening.extends) writer.member("extends", true);
    if (opening.crashes > 0) writer.member("crashes", opening.crashes);
    writer.end_object();
    return json;
}

}  // namespace

// When a blob can't be stored this returns at once: the items before it hold references by then,
// the later ones still their full JSON.
Result<void> shorten_items(const PutBlob& put_blob, std::vector<Record>& records) {
    for (Record& record : records) {
        auto* item = std::get_if<Item>(&record);
        if (!item || item->json.size() <= kInlineBytes) continue;
        std::string digest = TRY(put_blob(item->json));
        item->json = std::string(kBlobReference) + digest + "\"}";
        // Moved only after the digest was copied into the JSON. fetch_item_json() takes a
        // reference for one only if this list isn't empty.
        item->blobs.push_back(std::move(digest));
    }
    return {};
}

Result<uint64_t> TurnWriter::begin(const Opening& opening, std::vector<Record> records) {
    // The old turn must be closed before the new TurnStarted is appended.
    if (session_.state().open_turn) TRY(supersede("other_turn"));
    std::vector<Record> start = {TurnStarted{}};
    if (opening.continues) start.push_back(Item{.type = "turn_continued", .json = continued_json(opening)});
    for (const std::string& capture : opening.captures)
        start.push_back(Item{.type = "workspace_capture", .json = capture});

    // A blob needs the session's folder, which comes with the first turn.
    if (any_long(records)) {
        // If add() fails after this, the caller gets the error although the start of the turn has
        // been appended.
        TRY(session_.append(std::move(start)));
        TRY(add(std::move(records)));
    } else {
        start.insert(start.end(), std::make_move_iterator(records.begin()),
                     std::make_move_iterator(records.end()));
        TRY(session_.append(std::move(start)));
    }
    return session_.state().last_turn;
}

Result<void> TurnWriter::add(std::vector<Record> records) {
    if (records.empty()) return {};
    TRY(shorten_items([&](std::string_view bytes) { return session_.put_blob(bytes); }, records));
    TRY(session_.append(std::move(records)));
    return {};
}

Result<void> TurnWriter::commit(std::vector<Record> rest) {
    rest.push_back(TurnCommitted{});
    return add(std::move(rest));
}

Result<void> TurnWriter::interrupt(bool failed, std::vector<Record> rest) {
    rest.push_back(TurnInterrupted{failed ? InterruptReason::failed : InterruptReason::cancel});
    return add(std::move(rest));
}

Result<void> TurnWriter::supersede(std::string_view reason) {
    trace("session", "{}: turn superseded: {}", session_.id(), reason);
    return add({Item{.type = "superseded", .json = "{}"}, TurnInterrupted{InterruptReason::failed}});
}

Result<void> fetch_item_json(const ReadBlob& read_blob, Item& item) {
    // The prefix has 10 characters, then come 64 digits and two closing ones, 76 in all. An item
    // whose own JSON merely looks like that has no blobs listed and stays as it is.
    bool reference = item.json.size() == kBlobReference.size() + 66 &&
                     item.json.starts_with(kBlobReference) && item.blobs.size() > 0;
    if (!reference) return {};
    item.json = TRY(read_blob(std::string_view(item.json).substr(kBlobReference.size(), 64)));
    return {};
}

}  // namespace zelk::sessions
