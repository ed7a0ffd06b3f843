/*
 * Turns records into the members of a log line and back. write_members() sends a record through
 * MemberWriter, which appends to the caller's string. read_record() looks up the kind's place in
 * kKinds, splits the members and lets read() fill the payload for that place. Both directions
 * therefore hang on one shared order: that of the Record variant, of kKinds and of the cases in
 * read(). Nothing is kept between calls.
 */
#include "engine/sessions/log/record.h"

#include <array>

#include "base/json/writer.h"
#include "engine/sessions/log/fields.h"
#include "engine/sessions/log/words.h"

namespace zelk::sessions {
namespace {

// An entry's place is the variant's index: kind_word() goes from index to word, read_record() from
// word to index. The assertion below compares the sizes alone, so two swapped entries would still
// compile and put records under each other's kind. A new kind goes at the same place here, in
// Record and in read().
constexpr std::array<std::string_view, 15> kKinds = {"session_created",
                                                     "turn_started",
                                                     "item",
                                                     "compacted",
                                                     "turn_committed",
                                                     "turn_interrupted",
                                                     "set",
                                                     "child_spawned",
                                                     "child_finished",
                                                     "snapshot",
                                                     "closed",
                                                     "input_accepted",
                                                     "input_delivered",
                                                     "input_withdrawn",
                                                     "turn_cancelling"};
static_assert(kKinds.size() == std::variant_size_v<Record>);

// For members that hold arrays or objects. What the parser refuses becomes BadBody, and a key
// given twice is refused too, so that a nested object can't give two answers for one member.
Result<json::Document> parse(std::string_view json) {
    auto document = json::Document::parse(std::string(json), {.refuse_duplicates = true});
    if (!document) return fail("BadBody");
    return document;
}

// A missing member gives an empty list, which matches MemberWriter::blobs(), where an empty list
// isn't written. One entry that isn't a string fails the whole record.
Result<std::vector<std::string>> read_blobs(const Fields& fields) {
    std::vector<std::string> blobs;
    auto json = fields.value("blobs");
    if (!json) return blobs;
    auto document = TRY(parse(*json));
    if (!document.root().is(json::Kind::array)) return fail("BadBody");
    for (json::Value blob : document.root().items()) {
        if (!blob.string()) return fail("BadBody");
        blobs.emplace_back(*blob.string());
    }
    return blobs;
}

// No member means that the session isn't a fork, which is no error. If it is there, it must hold
// `id` and `seq` and nothing else: a third member is refused rather than lost when the record is
// written again.
Result<std::optional<ForkOrigin>> read_fork(const Fields& fields) {
    auto json = fields.value("forked_from");
    if (!json) return std::nullopt;
    auto document = TRY(parse(*json));
    auto id = document["id"].string();
    auto seq = document["seq"].unsigned_();
    if (!id || !seq || document.root().size() != 2) return fail("BadBody");
    return ForkOrigin{std::string(*id), *seq};
}

Result<std::vector<InputImage>> read_images(const Fields& fields) {
    std::vector<InputImage> images;
    auto json = fields.value("images");
    if (!json) return images;
    auto document = TRY(parse(*json));
    if (!document.root().is(json::Kind::array)) return fail("BadBody");
    for (json::Value image : document.root().items()) {
        auto id = image["id"].unsigned_();
        // Five members are the id and the four texts below. With each of the five required, the
        // size check also refuses unknown extras.
        if (!id || image.size() != 5) return fail("BadBody");
        InputImage& read = images.emplace_back();
        read.id = *id;
        // Pairs each key with the string it fills. The pointers go into the element just added, so
        // `images` must not grow inside this loop.
        for (auto [key, text] : {std::pair("path", &read.path),
                                 {"media_type", &read.media_type},
                                 {"snapshot_path", &read.snapshot_path},
                                 {"snapshot_sha256", &read.snapshot_sha256}}) {
            if (!image[key].string()) return fail("BadBody");
            *text = *image[key].string();
        }
    }
    return images;
}

// Takes the value as the text it has in the line, without parsing it here, so that it can be
// written back byte for byte.
Result<std::string> need_json(const Fields& fields, std::string_view key) {
    auto json = fields.raw(key);
    if (!json) return fail("BadBody");
    return std::string(*json);
}

std::optional<std::string> optional_json(const Fields& fields, std::string_view key) {
    auto json = fields.value(key);
    return json ? std::optional(std::string(*json)) : std::nullopt;
}

// A record that holds one number.
template <typename Payload>
Result<Record> read_number(const Fields& fields, std::string_view key) {
    // Braces put the number into the payload's first field, so `Payload` must be a struct whose
    // first field is that number.
    uint64_t number = TRY(fields.need_number(key));
    return Payload{number};
}

// `kind` is an index into kKinds. Each TRY leaves at the first member that is missing or wrong, so
// a half-filled payload doesn't get out. Members that no case asks for are not looked at here.
Result<Record> read(size_t kind, const Fields& fields) {
    switch (kind) {
        case 0: {
            SessionCreated created;
            created.id = TRY(fields.need_text("id"));
            created.workspace = TRY(fields.need_text("workspace"));
            created.role = TRY(fields.need_word("role", kRoleWords));
            created.host = TRY(fields.need_word("host", kHostWords));
            created.parent = TRY(fields.text("parent"));
            created.forked_from = TRY(read_fork(fields));
            return created;
        }
        case 1: {
            uint64_t turn = TRY(fields.need_number("turn"));
            if (turn == UINT64_MAX) return fail("BadBody");  // no other could follow
            return TurnStarted{turn};
        }
        case 2: {
            Item item;
            item.turn = TRY(fields.need_number("turn"));
            item.type = TRY(fields.need_text("type"));
            item.json = TRY(need_json(fields, "data"));
            item.blobs = TRY(read_blobs(fields));
            return item;
        }
        case 3: {
            Compacted compacted;
            // number() rather than need_number(): a compaction may come without a turn, and
            // MemberWriter then leaves the member out again.
            compacted.turn = TRY(fields.number("turn"));
            compacted.json = TRY(need_json(fields, "data"));
            return compacted;
        }
        case 4: return read_number<TurnCommitted>(fields, "turn");
        case 5: {
            TurnInterrupted interrupted;
            interrupted.turn = TRY(fields.need_number("turn"));
            interrupted.reason = TRY(fields.need_word("reason", kInterruptWords));
            return interrupted;
        }
        case 6: {
            SettingChanged setting;
            setting.key = TRY(fields.need_word("key", kSettingWords));
            setting.json = TRY(need_json(fields, "value"));
            setting.blobs = TRY(read_blobs(fields));
            return setting;
        }
        case 7: {
            ChildSpawned spawned;
            spawned.child = TRY(fields.need_text("child"));
            spawned.work_id = TRY(fields.need_text("work_id"));
            spawned.json = optional_json(fields, "data");
            return spawned;
        }
        case 8: {
            ChildFinished finished;
            finished.child = TRY(fields.need_text("child"));
            finished.work_id = TRY(fields.need_text("work_id"));
            finished.outcome = TRY(fields.need_word("outcome", kChildOutcomeWords));
            finished.json = optional_json(fields, "data");
            return finished;
        }
        case 9: {
            Snapshot snapshot;
            snapshot.covers_seq = TRY(fields.need_number("covers_seq"));
            snapshot.state_json = TRY(need_json(fields, "state"));
            snapshot.compaction_offset = TRY(fields.number("compaction_offset"));
            return snapshot;
        }
        // The kind says it all, so the members are split by read_record() but not read.
        case 10: return Closed{};
        case 11: {
            InputAccepted input;
            input.id = TRY(fields.need_number("id"));
            input.text = TRY(fields.need_text("text"));
            input.blobs = TRY(read_blobs(fields));
            input.images = TRY(read_images(fields));
            return input;
        }
        case 12: return read_number<InputDelivered>(fields, "id");
        case 13: return read_number<InputWithdrawn>(fields, "id");
        // Stands for index 14, the last kind. A kind added after it needs a case of its own, or
        // its lines would be read as TurnCancelling.
        default: return read_number<TurnCancelling>(fields, "turn");
    }
}

// Appends members, each with its comma before it.
struct MemberWriter {
    // Must already end inside an object with at least one member, since what is appended starts
    // with a comma.
    std::string& out;

    // The name goes in without escaping, so it has to be a plain word. number("turn", 7) appends
    // ,"turn":7 through here.
    void key(std::string_view name) { out.append(",\"").append(name).append("\":"); }
    void text(std::string_view name, std::string_view value) {
        key(name);
        // The writer quotes and escapes the value. It is made anew for each value and knows
        // nothing of the commas and keys around it, which key() has written.
        json::Writer(out, json::Writer::Style::store).value(value);
    }
    void number(std::string_view name, uint64_t value) { raw(name, std::to_string(value)); }
    // `json` goes in unchecked. If it isn't one finished value, the whole line is broken and not
    // just this member.
    void raw(std::string_view name, std::string_view json) {
        key(name);
        out.append(json);
    }
    void blobs(const std::vector<std::string>& names) {
        if (names.empty()) return;
        key("blobs");
        json::Writer writer(out, json::Writer::Style::store);
        writer.begin_array();
        for (const std::string& name : names) writer.value(name);
        writer.end_array();
    }

    void operator()(const SessionCreated& created) {
        text("id", created.id);
        text("workspace", created.workspace);
        text("role", word(created.role));
        text("host", word(created.host));
        if (created.parent) text("parent", *created.parent);
        // Members added below this return would be missing from sessions that aren't forks; put
        // them above it.
        if (!created.forked_from) return;
        key("forked_from");
        json::Writer(out, json::Writer::Style::store)
            .begin_object()
            .member("id", created.forked_from->id)
            .member("seq", created.forked_from->seq)
            .end_object();
    }
    void operator()(const TurnStarted& started) { number("turn", started.turn); }
    void operator()(const Item& item) {
        number("turn", item.turn);
        text("type", item.type);
        raw("data", item.json);
        blobs(item.blobs);
    }
    void operator()(const Compacted& compacted) {
        if (compacted.turn) number("turn", *compacted.turn);
        raw("data", compacted.json);
    }
    void operator()(const TurnCommitted& committed) { number("turn", committed.turn); }
    void operator()(const TurnInterrupted& interrupted) {
        number("turn", interrupted.turn);
        text("reason", word(interrupted.reason));
    }
    void operator()(const SettingChanged& setting) {
        text("key", word(setting.key));
        raw("value", setting.json);
        blobs(setting.blobs);
    }
    void operator()(const ChildSpawned& spawned) {
        text("child", spawned.child);
        text("work_id", spawned.work_id);
        if (spawned.json) raw("data", *spawned.json);
    }
    void operator()(const ChildFinished& finished) {
        text("child", finished.child);
        text("work_id", finished.work_id);
        text("outcome", word(finished.outcome));
        if (finished.json) raw("data", *finished.json);
    }
    void operator()(const Snapshot& snapshot) {
        number("covers_seq", snapshot.covers_seq);
        raw("state", snapshot.state_json);
        if (snapshot.compaction_offset) number("compaction_offset", *snapshot.compaction_offset);
    }
    void operator()(const Closed&) {}
    void operator()(const InputAccepted& input) {
        number("id", input.id);
        text("text", input.text);
        blobs(input.blobs);
        // As with forks, an empty list is left out and read_images() gives it back as empty.
        // Anything added after the images would be skipped along with them.
        if (input.images.empty()) return;
        key("images");
        json::Writer writer(out, json::Writer::Style::store);
        writer.begin_array();
        for (const InputImage& image : input.images)
            writer.begin_object()
                .member("id", image.id)
                .member("path", image.path)
                .member("media_type", image.media_type)
                .member("snapshot_path", image.snapshot_path)
                .member("snapshot_sha256", image.snapshot_sha256)
                .end_object();
        writer.end_array();
    }
    void operator()(const InputDelivered& input) { number("id", input.id); }
    void operator()(const InputWithdrawn& input) { number("id", input.id); }
    void operator()(const TurnCancelling& cancelling) { number("turn", cancelling.turn); }
};

}  // namespace

// The tables are used both ways: by value here for writing, by word in read(). The word is what
// the file holds, so changing one makes older lines unreadable.
std::string_view word(SessionRole role) { return kRoleWords[role]; }
std::string_view word(SessionHost host) { return kHostWords[host]; }
std::string_view word(InterruptReason reason) { return kInterruptWords[reason]; }
std::string_view word(ChildOutcome outcome) { return kChildOutcomeWords[outcome]; }
std::string_view word(SessionSettingKey key) { return kSettingWords[key]; }

// The span points into `record`, so it must not outlive it or a change to its list. For an
// accepted input it covers `blobs` alone: the digests in `images` are not added. Kinds without a
// list give an empty span.
std::span<const std::string> blobs_of(const Record& record) {
    if (auto* item = std::get_if<Item>(&record)) return item->blobs;
    if (auto* setting = std::get_if<SettingChanged>(&record)) return setting->blobs;
    if (auto* input = std::get_if<InputAccepted>(&record)) return input->blobs;
    return {};
}

std::string_view kind_word(const Record& record) { return kKinds[record.index()]; }

// Tells three outcomes apart: a record, an error for a known kind with bad members, and nothing
// for an unknown kind. In the last case the members aren't even looked at, so the caller can still
// keep the line as it is.
Result<std::optional<Record>> read_record(std::string_view kind, std::string_view members) {
    for (size_t i = 0; i < kKinds.size(); ++i) {
        if (kKinds[i] != kind) continue;
        if (!members.empty() && members.front() != ',') return fail("BadBody");
        // Drops the leading comma that write_members() puts there: ,"turn":7 is split as "turn":7.
        // No members at all is passed on as empty text, which is how a Closed record looks.
        auto fields = TRY(Fields::split(members.substr(members.empty() ? 0 : 1)));
        auto record = TRY(read(i, fields));
        return record;
    }
    return std::nullopt;
}

// A kind added to Record without an operator() in MemberWriter doesn't compile, unlike a case
// forgotten in read().
void write_members(std::string& out, const Record& record) { std::visit(MemberWriter{out}, record); }

}  // namespace zelk::sessions
