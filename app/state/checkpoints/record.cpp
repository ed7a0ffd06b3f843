/*
 * Keeps the checkpoint records of each thread as a JSON array in a file of its own, and turns them
 * into CheckpointRecords and back. Loading only reads, and leaves out turns whose contents the
 * store no longer has. Changing holds the file from the reading to the writing, so that two
 * windows don't undo each other's work. The read and write helpers mirror each other: a field
 * added to one side needs the other, or the next change of the file loses it.
 */
#include "app/state/checkpoints/record.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/shared_file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// The longest key makes a name of 204 bytes with ".json" and of 209 with ".lock", below the 255
// that common file systems allow.
constexpr size_t kMostRecords = 200, kLongestKey = 199;
constexpr size_t kMostBytes = 64 << 20, kMostChanges = 200'000;  // of all records together
// Indexed by CaptureProblem, so the order must stay that of the enum: too_large is 2 and gives
// "too-large". The words stand in stored files, and another spelling would no longer be recognized
// there.
constexpr std::string_view kProblemWords[]{"no-git", "home", "too-large", "slow", "failed"};

// An empty text passes. Where a name is needed, the caller has to ask for that itself.
bool is_word(std::string_view text, std::string_view more = {}) {
    return std::ranges::all_of(text, [&](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || more.contains(c);
    });
}

// The key becomes part of a path. Letters, digits, "-" and "_" leave no room for a slash or a dot,
// and anything else gives an empty name, which the callers must check for.
std::string file_of(std::string_view thread) {
    return thread.empty() || thread.size() > kLongestKey || !is_word(thread, "-_")
               ? ""
               : std::string(thread) + ".json";
}

// A path that isn't UTF-8 stands behind two slashes, each of its bytes as a character.
std::string text_of_path(const std::string& path) {
    if (is_utf8(path)) return path;
    std::string text = "//";
    for (char c : path) {
        const auto byte = static_cast<unsigned char>(c);
        // Each high byte becomes a character of two bytes: 0xe9 gives 0xc0 | 3 = 0xc3 and 0x80 |
        // 0x29 = 0xa9.
        if (byte >= 0x80) text += static_cast<char>(0xc0 | byte >> 6);
        text += static_cast<char>(byte < 0x80 ? byte : 0x80 | (byte & 0x3f));
    }
    return text;
}

std::string path_of_text(std::string_view text) {
    if (!text.starts_with("//")) return std::string(text);
    std::string path;
    for (size_t i = 2; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        // A high byte at the very end has no partner and is taken as it is, since ++i below would
        // step past the end. Otherwise 0xc3 0xa9 gives 3 << 6 | 0x29 = 0xe9 again.
        if (byte < 0x80 || i + 1 == text.size())
            path += text[i];
        else
            path += static_cast<char>((byte & 3) << 6 | (text[++i] & 0x3f));
    }
    return path;
}

// The null that write_state leaves for a missing file has no strings in it and reads as none.
std::optional<EntryState> read_state(json::Value state) {
    const auto mode = state[0].string(), id = state[1].string();
    if (!mode || !id) return {};
    return EntryState{std::string(*mode), std::string(*id)};
}

std::vector<FileChange> read_changes(json::Value changes) {
    std::vector<FileChange> all;
    for (json::Value change : changes.items())
        if (const auto path = change[0].string())
            all.push_back({path_of_text(*path), read_state(change[1]), read_state(change[2])});
    return all;
}

std::vector<std::string> read_paths(json::Value texts) {
    std::vector<std::string> all;
    for (json::Value text : texts.items())
        if (text.string()) all.push_back(path_of_text(text.text()));
    return all;
}

std::optional<CheckpointRecord> read_record(json::Value from) {
    const auto id = from["id"].string();
    const auto ord = from["ord"].unsigned_();
    const std::string_view store = from["store"].text();
    // The store's name is joined to checkpoints_root, so it may only have letters and digits:
    // "../x" would lead out of it. Null reads as an empty text and passes, as records that only
    // carry a reason have no store.
    if (!id || !ord || !is_word(store)) return {};
    CheckpointRecord record{.id = std::string(*id),
                            .ord = *ord,
                            .prompt = std::string(from["prompt"].text()),
                            .root = std::string(from["root"].text()),
                            .store = join_path(checkpoints_root(), store),
                            .changes = read_changes(from["changes"]),
                            .shared = read_paths(from["shared"]),
                            .skipped = from["skipped"].unsigned_().value_or(0),
                            .told = read_paths(from["told"]),
                            .private_files = read_paths(from["private"])};
    // Null or an unknown word matches nothing, and why stays empty.
    const auto* word = std::ranges::find(kProblemWords, from["why"].text());
    if (word != std::end(kProblemWords))
        record.why = static_cast<CaptureProblem>(word - std::begin(kProblemWords));
    // Null means that the turn isn't undone, and an empty array that it is, with nothing in the
    // list. The two must not be mixed up.
    if (from["undone"].is(json::Kind::array)) record.undone = read_changes(from["undone"]);
    return record;
}

CheckpointRecords read_records(std::string text) {
    CheckpointRecords records;
    const auto all = json::Document::parse(std::move(text));
    if (!all) return records;
    for (json::Value from : all->root().items())
        if (auto record = read_record(from)) records[record->ord] = *std::move(record);
    return records;
}

void write_state(json::Writer& out, const std::optional<EntryState>& state) {
    if (state)
        out.begin_array().value(state->mode).value(state->id).end_array();
    else
        out.null();
}

void write_changes(json::Writer& out, const std::vector<FileChange>& changes) {
    out.begin_array();
    for (const FileChange& change : changes) {
        out.begin_array().value(text_of_path(change.path));
        write_state(out, change.before);
        write_state(out, change.after);
        out.end_array();
    }
    out.end_array();
}

void write_paths(json::Writer& out, const std::vector<std::string>& paths) {
    out.begin_array();
    for (const std::string& path : paths) out.value(text_of_path(path));
    out.end_array();
}

std::string write_records(const CheckpointRecords& records) {
    std::string text;
    json::Writer out(text, json::Writer::Style::store);
    out.begin_array();
    for (const auto& [ord, record] : records) {
        out.begin_object().member("id", record.id).member("ord", ord).member("prompt", record.prompt);
        out.member("root", record.root).key("store");
        // Without an id nothing is kept for the turn. Otherwise only the last part of the path is
        // written, and reading joins it to the present checkpoints_root.
        if (record.id.empty())
            out.null();
        else
            out.value(file_name(record.store));
        write_changes(out.key("changes"), record.changes);
        write_paths(out.key("shared"), record.shared);
        out.member("skipped", record.skipped).key("why");
        if (record.why)
            out.value(kProblemWords[static_cast<size_t>(*record.why)]);
        else
            out.null();
        out.key("undone");
        if (record.undone)
            write_changes(out, *record.undone);
        else
            out.null();
        write_paths(out.key("told"), record.told);
        if (!record.private_files.empty()) write_paths(out.key("private"), record.private_files);
        out.end_object();
    }
    out.end_array();
    return text;
}

void drop_the_oldest(CheckpointRecords& records) {
    size_t changes = 0;
    for (const auto& [ord, record] : records)
        changes += record.changes.size() + (record.undone ? record.undone->size() : 0);
    // The map is sorted by ord, so the first entry is the oldest turn. By number of changes the
    // last record is never dropped, even when it alone has more than the limit.
    while (records.size() > kMostRecords || (changes > kMostChanges && records.size() > 1)) {
        const CheckpointRecord& oldest = records.begin()->second;
        // Has to come before the erase, which ends the life of what oldest refers to.
        changes -= oldest.changes.size() + (oldest.undone ? oldest.undone->size() : 0);
        records.erase(records.begin());
    }
}

Result<SharedFile> open_records(std::string_view thread) {
    const std::string name = file_of(thread);
    if (name.empty()) return fail("InvalidArgument");
    const Folder folder =
        TRY(Folder::open(checkpoints_root() + "/turns", Folder::Mode::repair_private, true));
    return SharedFile::open(folder, name, kMostBytes);
}

}  // namespace

std::string checkpoints_root() { return state_path("checkpoints"); }

CheckpointRecords load_checkpoint_records(std::string_view thread) {
    const std::string name = file_of(thread);
    if (name.empty()) return {};
    auto text = read_file(checkpoints_root() + "/turns/" + name, kMostBytes);
    if (!text) return {};
    CheckpointRecords records = read_records(*std::move(text));
    std::map<std::string, std::string> refs;  // of each store
    std::erase_if(records, [&](const auto& entry) {
        const CheckpointRecord& record = entry.second;
        // Records with only a reason or skipped files have nothing in the store, so there is
        // nothing to look for.
        if (record.changes.empty()) return false;
        auto [kept, is_new] = refs.try_emplace(record.store);
        // Read once for each store, as the turns of a thread mostly share one and the file may be
        // long.
        if (is_new) kept->second = read_file(record.store + "/packed-refs", kMostBytes).value_or("");
        // The space in front and the slash behind make the id match whole: the id "7-1-1" isn't
        // found in "7-1-12/before".
        return !kept->second.contains(" refs/zelk/turn/" + record.id + "/");
    });
    return records;
}

// What a caller loaded earlier may be out of date by now, so change should work on the records it
// is given and not put old ones in their place.
Result<void> change_checkpoint_records(std::string_view thread,
                                       const std::function<void(CheckpointRecords&)>& change) {
    SharedFile file = TRY(open_records(thread));
    CheckpointRecords records = read_records(file.text());
    change(records);
    drop_the_oldest(records);
    return file.replace(write_records(records));
}

// The lock file goes too. A file that isn't there is no error, since nothing is reported.
void remove_checkpoint_records(std::string_view thread) {
    const std::string name = file_of(thread);
    const auto folder = Folder::open(checkpoints_root() + "/turns");
    if (!folder || name.empty()) return;
    for (const std::string& file : {name, name + ".lock"}) (void)folder->remove_file(file);
}

// A record with the same ord is replaced, which is how an undo updates its turn.
Result<void> store_checkpoint_record(std::string_view thread, const CheckpointRecord& record) {
    return change_checkpoint_records(thread,
                                     [&](CheckpointRecords& records) { records[record.ord] = record; });
}

}  // namespace zelk::app
