#include "engine/sessions/store/index.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/json/json.h"
#include "base/trace/trace.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/summary.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kIndex = "index.jsonl";
constexpr int64_t kLockWaitMs = 500;        // who holds it longer has stopped
constexpr uint64_t kCompactFrom = 1 << 20;  // bytes: a smaller index is never rewritten to save room

Result<FileLock> lock_index(SessionStore& store, const Folder& root) {
    // Nothing depends on the index: a process waits for it once.
    auto lock = FileLock::take(root, "index.lock", Deadline::in_ms(store.index_stuck ? 0 : kLockWaitMs));
    store.index_stuck = !lock && lock.error() == "LockBusy";
    if (!lock) return lock.error() == "LockBusy" ? fail("Busy") : std::unexpected(store_error(lock.error()));
    return lock;
}

Result<std::string> read_index(const Folder& root) {
    auto text = read_file(root, kIndex, SIZE_MAX);
    if (!text && text.error() == "FileNotFound") return std::string();
    if (!text) return std::unexpected(store_error(text.error()));
    return text;
}

// How big the text would be if it held one line for each session.
uint64_t live_size(const IndexTable& table, uint64_t size) {
    if (table.applied_lines == 0) return 0;
    double live = static_cast<double>(std::min(table.entries().size(), table.applied_lines));
    return static_cast<uint64_t>(static_cast<double>(size) * live / static_cast<double>(table.applied_lines));
}

// The caller holds the lock.
Result<void> rewrite(SessionStore& store, const Folder& root, const IndexTable& table) {
    std::string text;
    for (const IndexEntry& entry : table.entries()) {
        IndexRecord record{entry.id, entry};
        if (entry.deleted) record.what = IndexDeleted{entry.updated};
        if (!write_index_line(text, record)) return fail("Io");
    }
    if (auto replaced = replace_file(root, kIndex, text); !replaced)
        return std::unexpected(store_error(replaced.error()));
    store.index_size = text.size();
    return {};
}

Result<void> compact(SessionStore& store, const Folder& root) {
    auto text = TRY(read_index(root));
    IndexTable table = IndexTable::read(text);
    uint64_t live = live_size(table, text.size());
    if (text.size() >= 2 * live) return rewrite(store, root, table);
    store.index_size = text.size();
    return {};
}

Result<struct stat> status_of(int file) {
    struct stat status{};
    if (::fstat(file, &status) != 0) return fail_errno(errno);
    return status;
}

bool out_of_date(SessionStore& store, const IndexEntry& entry) {
    if (entry.deleted || entry.role != SessionRole::root) return false;
    auto folder = store.session(entry.id);
    auto status = folder ? folder->status("log.jsonl") : std::unexpected(folder.error());
    if (!status) {
        if (status.error() != "NotFound" && status.error() != "FileNotFound")
            trace("session", "{} can't be read: {}", entry.id, status.error().name);
        return false;
    }
    return S_ISREG(status->st_mode) && (static_cast<uint64_t>(status->st_size) != entry.log_size ||
                                        modified_ms(*status) != entry.log_mtime);
}

}  // namespace

uint64_t modified_ms(const struct stat& status) {
    int64_t ms = static_cast<int64_t>(status.st_mtim.tv_sec) * 1000 + status.st_mtim.tv_nsec / 1'000'000;
    return static_cast<uint64_t>(std::max<int64_t>(ms, 0));
}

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

std::string current_workspace(const SessionCreated& origin, const SessionState& state) {
    if (const auto& moved = state.setting(SessionSettingKey::workspace))
        if (auto document = json::Document::parse(*moved); document && document->root().string())
            return std::string(document->root().text());
    return origin.workspace;
}

Result<IndexEntry> entry_from_log(SessionStore& store, const IndexEntry& old) {
    auto log = TRY(open_log(store, old.id));
    auto status = TRY(status_of(log.file.get()));
    auto summary = TRY(summarize_log(log.file.get(), log.end));
    IndexEntry entry = index_entry(summary.origin, summary.state);
    entry.created = summary.created;
    entry.updated = summary.updated;
    entry.log_size = static_cast<uint64_t>(status.st_size);
    entry.log_mtime = modified_ms(status);
    entry.opened = old.opened;
    return entry;
}

Result<IndexTable> load_index(SessionStore& store) {
    auto opened = store.root();
    if (!opened && opened.error() == "NotFound") return IndexTable();
    const Folder* folder = TRY(std::move(opened));
    const Folder& root = *folder;
    auto text = read_index(root).value_or("");  // without it, the logs say it all
    IndexTable table = IndexTable::read(text);
    store.index_size = live_size(table, text.size());
    if (table.bad_lines == 0) return table;

    // Read again under the lock: somebody may have written since.
    auto repaired = [&]() -> Result<void> {
        auto lock = TRY(lock_index(store, root));
        text = TRY(read_index(root));
        table = IndexTable::read(text);
        return table.bad_lines == 0 ? Result<void>() : rewrite(store, root, table);
    }();
    trace("session", "index: {} bad lines {}", table.bad_lines, repaired ? "dropped" : repaired.error().name);
    return table;
}

std::vector<std::string> refresh_index(SessionStore& store, IndexTable& table) {
    std::vector<std::string> unreadable;
    std::vector<IndexEntry> old;
    for (const IndexEntry& entry : table.entries())
        if (out_of_date(store, entry)) old.push_back(entry);
    // A process that died right after it made a session had no time to tell the index.
    if (auto root = store.root())
        if (auto names = (*root)->names())
            for (std::string& name : *names)
                if (is_session_id(name) && !table.find(name)) old.push_back({.id = std::move(name)});
    bool writable = true;
    for (const IndexEntry& entry : old) {
        auto fresh = entry_from_log(store, entry);
        if (!fresh) {
            unreadable.push_back(entry.id);
            continue;
        }
        IndexRecord record{entry.id, *std::move(fresh)};
        if (writable) {
            auto written = append_to_index(store, record);
            writable = written.has_value();
            if (!writable) trace("session", "index not written: {}", written.error().name);
        }
        table.apply(std::move(record));
    }
    return unreadable;
}

Result<void> append_to_index(SessionStore& store, const IndexRecord& record) {
    std::string line;
    if (!write_index_line(line, record)) return fail("Io");
    const Folder* folder = TRY(store.root());
    const Folder& root = *folder;
    auto lock = TRY(lock_index(store, root));
    auto written = [&]() -> Result<uint64_t> {
        Fd file = TRY(root.file(kIndex, O_RDWR | O_CREAT));
        auto status = TRY(status_of(file.get()));
        uint64_t size = static_cast<uint64_t>(status.st_size);
        uint64_t end = TRY(last_line_end(file.get(), size));
        if (end < size && ::ftruncate(file.get(), static_cast<off_t>(end)) != 0) return fail_errno(errno);
        TRY(write_all_at(file.get(), line, end));
        return end + line.size();
    }();
    if (!written) return std::unexpected(store_error(written.error()));
    if (*written > kCompactFrom && *written > 2 * store.index_size) return compact(store, root);
    return {};
}

Result<void> note_opened(SessionStore& store, std::string_view id, SessionHost host) {
    return append_to_index(store, {std::string(id), IndexOpened{host, static_cast<uint64_t>(wall_ms())}});
}

Result<void> note_deleted(SessionStore& store, std::string_view id) {
    return append_to_index(store, {std::string(id), IndexDeleted{static_cast<uint64_t>(wall_ms())}});
}

bool listed_before(const IndexEntry& a, const IndexEntry& b) {
    return a.updated != b.updated ? a.updated > b.updated : a.id < b.id;
}

}  // namespace zelk::sessions
