/*
 * Keeps a list of sessions in one file of JSON lines, so that listing them doesn't mean reading
 * their logs. load_index builds a table from the file and the records still queued; refresh_index
 * then compares it with the logs' size and time and reads again those that changed. The logs have
 * the last word: the index can be lost or damaged and is rebuilt from them. New records go into
 * the store's queue, and write_to_index appends records to the file under a lock and shortens it
 * when it has grown.
 */
#include "engine/sessions/store/index.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>

#include "base/files/file_stamp.h"
#include "base/json/json.h"
#include "base/sync/workers.h"
#include "base/trace/trace.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/index_queue.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kIndex = "index.jsonl";
constexpr uint64_t kCompactFrom = 1 << 20;  // bytes: a smaller index is never rewritten to save room

// A missing file reads as an empty index; other failures are returned as store errors.
Result<std::string> read_index(const Folder& root) {
    auto text = read_file(root, kIndex, SIZE_MAX);
    if (!text && text.error() == "FileNotFound") return std::string();
    if (!text) return std::unexpected(store_error(text.error()));
    return text;
}

// Keeps one line for each session, if that saves half of the file or more. The caller holds the lock.
Result<void> compact(const Folder& root, bool repair) {
    const auto old = TRY(read_index(root));
    const IndexTable table = IndexTable::read(old);
    const size_t lines = std::max<size_t>(table.applied_lines, 1);
    // With 1000 sessions, 1999 lines stay and 2000 are rewritten. A repair that finds bad lines
    // rewrites whatever the count.
    if (!(repair && table.bad_lines) && lines < 2 * table.entries().size()) return {};
    std::string text;
    for (const IndexEntry& entry : table.entries()) {
        IndexRecord record{entry.id, entry};
        // A deleted session keeps a line too, with the time from its entry. The text is complete
        // before the file is replaced, so a record that can't be written leaves the old file as it
        // is.
        if (entry.deleted) record.what = IndexDeleted{entry.updated};
        if (!write_index_line(text, record)) return fail("Io");
    }
    auto replaced = replace_file(root, kIndex, text);
    return replaced ? Result<void>() : std::unexpected(store_error(replaced.error()));
}

Result<struct stat> status_of(int file) {
    struct stat status{};
    if (::fstat(file, &status) != 0) return fail_errno(errno);
    return status;
}

constexpr std::string_view kCopy = "CopyOfSession";  // somebody's backup, beside the session itself

enum class LogState { as_told, changed, gone };

// `root`: the store's folder. A log that isn't there, or no file, is a changed one.
LogState compare(const Folder& root, const IndexEntry& entry) {
    struct stat status{};
    if (::fstatat(root.fd(), (entry.id + "/log.jsonl").c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT && !root.exists(entry.id).value_or(true) ? LogState::gone : LogState::changed;
    const bool same = S_ISREG(status.st_mode) && static_cast<uint64_t>(status.st_size) == entry.log_size &&
                      modified_ms(status) == entry.log_mtime;
    return same ? LogState::as_told : LogState::changed;
}

// Thousands of files are looked at by several threads.
std::vector<LogState> compare_with_logs(SessionStore& store, const std::vector<IndexEntry>& entries) {
    constexpr size_t kPiece = 500;
    std::vector<LogState> states(entries.size(), LogState::as_told);
    const size_t workers = std::min<size_t>({entries.size() / kPiece + 1, processor_count(), 4});
    std::atomic<size_t> next = 0;
    run_workers(static_cast<unsigned>(workers), [&](unsigned) {
        auto root = Folder::open(store.path());
        for (size_t from; root && (from = next.fetch_add(kPiece)) < entries.size();)
            for (size_t i = from; i < std::min(from + kPiece, entries.size()); ++i)
                if (!entries[i].deleted && entries[i].role == SessionRole::root)
                    states[i] = compare(*root, entries[i]);
    });
    return states;
}

}  // namespace

uint64_t modified_ms(const struct stat& status) {
    // A time before 1970 becomes 0; cast to unsigned, a negative one would turn into a huge
    // number. The rest is cut off to whole milliseconds, so 1,999,999 ns gives 1.
    return static_cast<uint64_t>(std::max<int64_t>(ns_of(status.st_mtim), 0)) / 1'000'000;
}

// Fills in only what the log's first line and state tell. Times, log size, `opened` and
// `lost_turns` are left for the caller to set, as entry_from_log does.
IndexEntry index_entry(const SessionCreated& origin, const SessionState& state) {
    IndexEntry entry;
    entry.id = origin.id;
    entry.role = origin.role;
    entry.host = origin.host;
    entry.parent = origin.parent;
    entry.origin = origin.workspace;
    entry.workspace = current_workspace(origin, state);
    entry.title_json = state.setting(SessionSettingKey::title);
    entry.language_json = state.setting(SessionSettingKey::language);
    entry.turns = state.ended_turns();
    return entry;
}

// The setting holds JSON. If it doesn't parse or isn't a string, the workspace the session was
// created with counts.
std::string current_workspace(const SessionCreated& origin, const SessionState& state) {
    if (const auto& moved = state.setting(SessionSettingKey::workspace))
        if (auto document = json::Document::parse(*moved); document && document->root().string())
            return std::string(document->root().text());
    return origin.workspace;
}

Result<IndexEntry> entry_from_log(SessionStore& store, const IndexEntry& old) {
    auto log = TRY(open_log(store, old.id));
    // Taken before the log is summarized: if the log grows after this, its size differs from the
    // entry's and the next compare finds it changed.
    auto status = TRY(status_of(log.file.get()));
    auto summary = TRY(summarize_log(log.file.get(), log.end));
    // The folder's name and the id in the log disagree. If the session the log names exists, this
    // folder is a copy of it, which refresh_index passes over silently; otherwise it is reported
    // as corrupt.
    if (summary.origin.id != old.id) return store.session(summary.origin.id) ? fail(kCopy) : fail("Corrupt");
    IndexEntry entry = index_entry(summary.origin, summary.state);
    entry.created = summary.created;
    entry.updated = summary.updated;
    entry.log_size = static_cast<uint64_t>(status.st_size);
    entry.log_mtime = modified_ms(status);
    entry.opened = old.opened;
    entry.lost_turns = old.lost_turns;
    // Only a log that shrank has lost turns. With 10 turns before, 7 now and 2 lost earlier, the
    // entry says 5.
    if (entry.log_size < old.log_size) entry.lost_turns += old.turns - std::min(old.turns, entry.turns);
    return entry;
}

std::optional<IndexEntry> last_told(SessionStore& store, std::string_view id) {
    // Fetched before the file is read: a record written in between then turns up in both places
    // instead of in neither.
    const std::vector<IndexRecord> unwritten = store.index().unwritten();
    auto root = store.root();
    auto text = root ? read_index(**root) : std::unexpected(root.error());
    if (!text) return {};
    // Only its own lines are worth reading.
    const std::string named = R"("id":")" + std::string(id) + '"';
    std::string lines;
    for (size_t at = 0; (at = text->find(named, at)) != text->npos;) {
        // Without a line break before the match, rfind gives npos, and adding 1 makes that 0, the
        // start of the first line.
        const size_t start = text->rfind('\n', at) + 1, end = text->find('\n', at);
        // A last line without its line break isn't finished and doesn't count.
        if (end == text->npos) break;
        lines.append(*text, start, end + 1 - start);
        // Goes on behind the line, so one that names the id twice is taken once.
        at = end;
    }
    IndexTable table = IndexTable::read(lines);
    for (const IndexRecord& record : unwritten)
        if (record.id == id) table.apply(record);
    const IndexEntry* entry = table.find(id);
    return entry ? std::optional(*entry) : std::nullopt;
}

Result<IndexTable> load_index(SessionStore& store) {
    auto opened = store.root();
    // A store without a folder has no sessions yet, so this is an empty table and no error.
    if (!opened && opened.error() == "NotFound") return IndexTable();
    const Folder* root = TRY(std::move(opened));
    auto unwritten = store.index().unwritten();
    IndexTable table = IndexTable::read(read_index(*root).value_or(""));  // without it, the logs say it all
    if (table.bad_lines) store.index().repair();
    // Applied after the file's lines, so what is still queued wins over what was written earlier.
    for (IndexRecord& record : unwritten) table.apply(std::move(record));
    return table;
}

std::vector<UnreadableSession> refresh_index(SessionStore& store, IndexTable& table) {
    std::vector<IndexEntry> old;
    std::vector<std::string> gone;
    std::vector<UnreadableSession> unreadable;
    // The states match the table's entries by position, so the table must not change until the
    // loop below has sorted them into `old` and `gone`.
    const std::vector<LogState> states = compare_with_logs(store, table.entries());
    for (size_t i = 0; i < states.size(); ++i) {
        if (states[i] == LogState::changed) old.push_back(table.entries()[i]);
        if (states[i] == LogState::gone) gone.push_back(table.entries()[i].id);
    }
    // Changes only the caller's table and isn't queued; while the index still lists such a
    // session, the next refresh finds it gone again.
    for (std::string& id : gone) table.apply({std::move(id), IndexDeleted{}});
    // A process that died right after it made a session had no time to tell the index.
    if (auto root = store.root())
        if (auto names = (*root)->names())
            for (std::string& name : *names) {
                if (!is_session_id(name) || table.find(name)) continue;
                auto status = (*root)->status(name);
                // An entry with nothing but an id has log_size 0, so entry_from_log reads the log
                // without counting lost turns.
                if (status && !S_ISREG(status->st_mode)) old.push_back({.id = std::move(name)});
            }
    std::vector<IndexRecord> fresh;
    for (const IndexEntry& entry : old) {
        auto read = entry_from_log(store, entry);
        if (!read) {
            // A log that can't be read leaves the table's entry, if there is one, as it was; the
            // caller gets the error beside it.
            if (read.error() != kCopy) unreadable.push_back({entry.id, read.error()});
            continue;
        }
        table.apply(fresh.emplace_back(entry.id, *std::move(read)));
    }
    if (!fresh.empty()) {
        store.index().add(std::move(fresh));
        store.index().settle();  // or a process that only lists would end before
    }
    return unreadable;
}

Result<void> write_to_index(SessionStore& store, std::span<const IndexRecord> records, bool repair,
                            Deadline deadline, const Cancel& cancel) {
    std::string lines;
    for (const IndexRecord& record : records)
        if (auto written = write_index_line(lines, record); !written)
            trace("session", "{} isn't in the index: {}", record.id, written.error().name);
    const Folder* root = TRY(store.root());
    auto lock = take_lock(*root, "index.lock", Deadline::in_ms(0));  // when it is free, whoever cancels
    if (!lock && lock.error() == "LockBusy") lock = take_lock(*root, "index.lock", deadline, cancel);
    if (!lock) return lock.error() == "LockBusy" ? fail("Busy") : std::unexpected(store_error(lock.error()));
    bool doubled = false;
    auto written = [&]() -> Result<void> {
        Fd file = TRY(root->file(kIndex, O_RDWR | O_CREAT));
        auto status = TRY(status_of(file.get()));
        const uint64_t size = static_cast<uint64_t>(status.st_size);
        const uint64_t end = TRY(last_line_end(file.get(), size));
        // Cuts off a line that was begun but never finished; the first new line would otherwise be
        // joined to it.
        if (end < size && ::ftruncate(file.get(), static_cast<off_t>(end)) != 0) return fail_errno(errno);
        // True when the size passes a power of two above kCompactFrom: from 2,000,000 to 2,200,000
        // bytes it passes 2,097,152. So compact, which reads the whole file, runs about once per
        // doubling and not at each write.
        doubled =
            end + lines.size() > kCompactFrom && std::bit_width(end) != std::bit_width(end + lines.size());
        return write_all_at(file.get(), lines, end);
    }();
    if (!written) return std::unexpected(store_error(written.error()));
    // `lock` is still held here, as compact needs, while the file opened above is already closed.
    return repair || doubled ? compact(*root, repair) : Result<void>();
}

// Only queues the record. While it is unwritten, load_index and last_told of the same store
// already take it into account.
void tell_index(SessionStore& store, IndexRecord record) { store.index().add({std::move(record)}); }

void note_opened(SessionStore& store, std::string_view id, SessionHost host) {
    tell_index(store, {std::string(id), IndexOpened{host, static_cast<uint64_t>(wall_ms())}});
}

void note_deleted(SessionStore& store, std::string_view id) {
    tell_index(store, {std::string(id), IndexDeleted{static_cast<uint64_t>(wall_ms())}});
}

}  // namespace zelk::sessions
