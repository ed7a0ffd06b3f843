/*
 * Keeps preferences, projects, threads and drafts in a database and answers readers from copies in
 * memory. An edit holds `writing`, goes to the database in one transaction, and reaches the copies
 * after the commit. Drafts go the other way: into the copy first, then to the database by a thread
 * that gathers them. `refresh` reloads the copies when another connection has written. If the
 * database can't be opened, the store runs on a copy of it or on an empty one, and `refresh` moves
 * from the copy back to the file once that can be opened.
 */
#include "background/store/app_store.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <tuple>

#include "background/store/database.h"
#include "background/store/preferences.h"
#include "background/store/schema.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"

namespace zelk::background {
namespace {

// Counted from when the writer wakes; later keys don't extend it. Texts for one folder at 0, 50
// and 170 ms make one write of the last, at about 180.
constexpr auto kDraftPause = std::chrono::milliseconds(180);

using Texts = std::map<std::string, std::string, std::less<>>;

std::string lookup(const Texts& texts, std::string_view key) {
    auto found = texts.find(key);
    return found == texts.end() ? std::string() : found->second;
}

// Latest first, then by id: 200 comes before 100, and at equal times "a" before "b". The fixed
// order lets `save_threads` compare whole lists.
bool newer(const ThreadRow& a, const ThreadRow& b) {
    return std::tie(b.updated, a.id) < std::tie(a.updated, b.id);
}

using Styles = std::map<std::string, ProjectStyle, std::less<>>;

std::vector<std::string> texts_of(std::string_view json) {  // none unless all are texts
    std::vector<std::string> values;
    auto value = json::Document::parse(std::string(json));
    if (!value) return values;
    for (json::Value item : value->root().items()) {
        if (!item.string()) return {};
        values.emplace_back(item.text());
    }
    return values;
}

// The value a known preference has until it is set. An unknown key gives an empty text, which
// isn't JSON and so counts as no value.
std::string_view if_not_set(std::string_view key) {
    const Preference* known = preference(key);
    return known ? known->otherwise : std::string_view();
}

// Changes with each write of other connections to the same file, never with one of its own.
Result<int64_t> version_of(Database& database) {
    Statement version = TRY(database.prepare("PRAGMA data_version"));
    TRY(version.next());
    return version.integer(0);
}

}  // namespace

struct AppStore::State {
    explicit State(Database opened) : database(std::move(opened)) {}

    std::mutex writing;  // held for a whole change, on the disk and in the copies; taken before `mutex`
    Database database;
    int64_t version = 0;  // of what others wrote, as far as the copies know it

    mutable std::mutex mutex;  // of the copies that readers see
    Texts prefs, drafts;
    // Sorted by `newer`, by `load` as well as by `save_threads`.
    std::vector<ThreadRow> threads;
    Styles projects;

    Texts unsaved_drafts;  // newer than those on disk
    std::condition_variable drafts_changed;
    bool closing = false;

    std::string problem, changing_file;
    std::string full_folder;  // whose disk had no room for it when it was opened
    Texts unsaved_prefs;      // and what was changed since
    Styles unsaved_projects;
    Thread draft_writer;  // last: it uses all of the above

    Result<bool> load();  // false: there is nothing new
    Result<void> load_drafts();
    bool return_to_disk();  // once there is room
    void write_drafts();
    Result<void> write_draft(std::string_view folder, std::string_view text);
};

// Everything is read into locals first. `version` and the copies change only after the last row,
// so an error leaves the old copies whole and the next call tries again.
Result<bool> AppStore::State::load() {
    std::lock_guard write(writing);
    if (version == TRY(version_of(database))) return false;
    Transaction one_moment = TRY(Transaction::begin_reading(database));
    // Asked again inside the transaction: others may have written since the check above, and
    // keeping the older number would cost a needless second load.
    const int64_t now = TRY(version_of(database));
    Texts read_prefs;
    // A value that isn't valid JSON is left out, so it reads as one that was never set.
    Statement rows = TRY(database.prepare("SELECT key, value FROM prefs"));
    while (TRY(rows.next()))
        if (std::string value = rows.text(1); json::Document::parse(value))
            read_prefs[rows.text(0)] = std::move(value);
    Styles read_projects;
    rows = TRY(database.prepare("SELECT path, COALESCE(icon, ''), color, pinned FROM projects"));
    while (TRY(rows.next()))
        read_projects[rows.text(0)] = {rows.text(1), static_cast<uint32_t>(rows.integer(2)),
                                       rows.integer(3) != 0};
    std::vector<ThreadRow> read_threads;
    rows = TRY(database.prepare("SELECT id, cwd, title, updated FROM threads"));
    while (TRY(rows.next()))
        read_threads.push_back({rows.text(0), rows.text(1), rows.text(2), rows.integer(3)});
    std::ranges::sort(read_threads, newer);
    version = now;
    // Taken only to swap the copies in, so readers don't wait for the disk.
    std::lock_guard lock(mutex);
    prefs = std::move(read_prefs);
    projects = std::move(read_projects);
    threads = std::move(read_threads);
    return true;
}

// Takes no lock: `open` calls it before the writer thread starts and before anyone has the store.
// `load` leaves drafts alone, so what other processes write there later isn't picked up.
Result<void> AppStore::State::load_drafts() {
    Statement rows = TRY(database.prepare("SELECT cwd, text FROM drafts"));
    while (TRY(rows.next())) drafts[rows.text(0)] = rows.text(1);
    return {};
}

// False: the store isn't on a copy, or the file can't take over yet, and a later `refresh` tries
// again. The copy is given up only after the file is open and `return_memories` has succeeded.
bool AppStore::State::return_to_disk() {
    std::lock_guard write(writing);
    if (full_folder.empty()) return false;
    auto file = open_app_database(full_folder);
    if (!file || !return_memories(database, full_folder)) return false;
    database = *std::move(file);
    // The number belongs to one connection and means nothing for the new one; 0 makes the next
    // `load` read everything.
    version = 0;
    full_folder.clear();
    std::lock_guard lock(mutex);
    problem.clear();
    // What was written meanwhile went into the copy, so the drafts at hand are queued again for
    // the file.
    unsaved_drafts = drafts;
    drafts_changed.notify_all();
    return true;
}

// A burst of keys costs one write. What waits when the store closes is written at once.
void AppStore::State::write_drafts() {
    Texts failed;  // as on a full disk: tried again with the next one, and in the end
    std::unique_lock lock(mutex);
    while (true) {
        // `failed` isn't part of the condition: with it, a full disk would be tried again and
        // again without a pause.
        drafts_changed.wait(lock, [&] { return closing || !unsaved_drafts.empty(); });
        drafts_changed.wait_for(lock, kDraftPause, [&] { return closing; });
        const bool last = closing;
        Texts batch = std::exchange(unsaved_drafts, {});
        // `merge` keeps the entries that the batch already has: if "old" failed for a folder and
        // "new" has come since, only "new" is written.
        batch.merge(std::exchange(failed, {}));
        // `write_draft` takes `writing`, which must come before `mutex`; holding `mutex` here
        // could deadlock with an edit that is being saved.
        lock.unlock();
        for (const auto& [folder, text] : batch)
            if (auto written = write_draft(folder, text); !written) {
                trace("app", "a draft is not saved: {}", written.error().text);
                failed[folder] = text;
            }
        lock.lock();
        // `last` was read before the batch was taken. If the store began to close during the
        // writes, there is one more round, which also retries what failed; what fails in the last
        // round is given up.
        if (last && unsaved_drafts.empty()) return;
    }
}

// An empty text removes the row. Holding `writing` also keeps this statement out of a transaction
// that an edit has open on the same connection.
Result<void> AppStore::State::write_draft(std::string_view folder, std::string_view text) {
    std::lock_guard lock(writing);
    if (text.empty()) {
        Statement remove = TRY(database.prepare("DELETE FROM drafts WHERE cwd=?1"));
        return remove.bind(1, folder).run();
    }
    Statement put =
        TRY(database.prepare("INSERT INTO drafts(cwd, text, updated) VALUES(?1, ?2, ?3) ON CONFLICT(cwd) DO "
                             "UPDATE SET text=excluded.text, updated=excluded.updated"));
    return put.bind(1, folder).bind(2, text).bind(3, wall_ms()).run();
}

// `act` must make its changes through the edit it gets. `writing` is held meanwhile and isn't
// recursive, so a call to the store's own `set_pref`, `save_threads` or `refresh` from there would
// lock it twice.
Result<void> AppStore::change(const std::function<void(StoreEdit&)>& act) {
    StoreEdit now = TRY(edit());
    act(now);
    return now.save();
}

struct StoreEdit::State {
    State(AppStore::State& of, std::unique_lock<std::mutex> held, Transaction begun)
        : store(of), lock(std::move(held)), transaction(std::move(begun)) {}

    // An empty text deletes the row, which gives the preference its default again.
    Result<void> put(std::string_view key, std::string_view json) {
        if (json.empty()) {
            Statement remove = TRY(store.database.prepare("DELETE FROM prefs WHERE key=?1"));
            return remove.bind(1, key).run();
        }
        Statement row =
            TRY(store.database.prepare("INSERT INTO prefs(key, value) VALUES(?1, ?2) ON "
                                       "CONFLICT(key) DO UPDATE SET value=excluded.value"));
        return row.bind(1, key).bind(2, json).run();
    }
    Result<void> put(std::string_view folder, const ProjectStyle& style) {
        Statement row = TRY(store.database.prepare(
            "INSERT INTO projects(path, icon, color, pinned) VALUES(?1, ?2, ?3, ?4) ON CONFLICT(path) DO "
            "UPDATE SET icon=excluded.icon, color=excluded.color, pinned=excluded.pinned"));
        row.bind(1, folder);
        // No icon is stored as NULL; `read_style` and `load` turn it back into an empty text.
        style.icon.empty() ? row.bind_null(2) : row.bind(2, style.icon);
        return row.bind(3, int64_t{style.colour}).bind(4, int64_t{style.pinned}).run();
    }
    Result<std::string> read_pref(std::string_view key) {
        Statement row = TRY(store.database.prepare("SELECT value FROM prefs WHERE key=?1"));
        return TRY(row.bind(1, key).next()) ? row.text(0) : std::string();
    }
    Result<ProjectStyle> read_style(std::string_view folder) {
        Statement row = TRY(
            store.database.prepare("SELECT COALESCE(icon, ''), color, pinned FROM projects WHERE path=?1"));
        if (!TRY(row.bind(1, folder).next())) return ProjectStyle();
        return ProjectStyle{row.text(0), static_cast<uint32_t>(row.integer(1)), row.integer(2) != 0};
    }
    // What can't be read is never written over: `save` fails.
    template <typename T>
    T or_fail(Result<T> read) {
        if (read) return *std::move(read);
        if (!failed) failed = read.error();
        return T();
    }

    AppStore::State& store;
    std::unique_lock<std::mutex> lock;
    Transaction transaction;  // goes before the lock
    Texts prefs;
    Styles styles;
    std::optional<Error> failed;
};

StoreEdit::StoreEdit(std::unique_ptr<State> state) : state_(std::move(state)) {}
StoreEdit::StoreEdit(StoreEdit&&) noexcept = default;
StoreEdit::~StoreEdit() = default;

// The edit's own change comes first, then the row in the database, not the store's copy, which may
// lack what another process wrote. If the row can't be read this returns an empty text, and `save`
// will fail.
std::string StoreEdit::pref(std::string_view key) const {
    auto changed = state_->prefs.find(key);
    return changed != state_->prefs.end() ? changed->second : state_->or_fail(state_->read_pref(key));
}

std::vector<std::string> StoreEdit::list(std::string_view key) const { return texts_of(pref(key)); }

ProjectStyle StoreEdit::project_style(std::string_view folder) const {
    auto changed = state_->styles.find(folder);
    return changed != state_->styles.end() ? changed->second : state_->or_fail(state_->read_style(folder));
}

// Only noted here. The database isn't touched before `save`, so an edit that is dropped without it
// changes nothing.
void StoreEdit::set_pref(std::string_view key, std::string_view json) {
    state_->prefs.insert_or_assign(std::string(key), std::string(json));
}

void StoreEdit::set_list(std::string_view key, const std::vector<std::string>& values) {
    std::string out;
    json::Writer writer(out);
    writer.begin_array();
    for (const std::string& value : values) writer.value(value);
    writer.end_array();
    set_pref(key, out);
}

void StoreEdit::set_project_style(std::string_view folder, const ProjectStyle& style) {
    state_->styles.insert_or_assign(std::string(folder), style);
}

// The copies follow the commit, so readers never see a change that the database refused. An edit
// is good for one save: its values are moved into the copies at the end.
Result<void> StoreEdit::save() {
    State& own = *state_;
    if (own.failed) return std::unexpected(*own.failed);
    for (const auto& [key, json] : own.prefs) TRY(own.put(key, json));
    for (const auto& [folder, style] : own.styles) TRY(own.put(folder, style));
    TRY(own.transaction.commit());
    std::lock_guard lock(own.store.mutex);
    // On a copy of a full disk's database, changes are also remembered for `refresh` to repeat in
    // the file. This has to come before the moves below, which empty the values.
    if (!own.store.full_folder.empty()) {
        for (const auto& [key, json] : own.prefs) own.store.unsaved_prefs[key] = json;
        for (const auto& [folder, style] : own.styles) own.store.unsaved_projects[folder] = style;
    }
    for (auto& [key, json] : own.prefs) own.store.prefs.insert_or_assign(key, std::move(json));
    for (auto& [folder, style] : own.styles) own.store.projects.insert_or_assign(folder, std::move(style));
    return {};
}

// Never returns null: whatever keeps the file from being used ends up in `problem`, and the store
// works without it. `changing_file` is set only when the file itself was opened.
std::unique_ptr<AppStore> AppStore::open(const std::string& folder) {
    auto with = [](Database database) -> Result<std::unique_ptr<State>> {
        auto state = std::make_unique<State>(std::move(database));
        TRY(state->load());
        TRY(state->load_drafts());
        return state;
    };
    auto state = [&]() -> Result<std::unique_ptr<State>> {
        Database database = TRY(open_app_database(folder));
        auto opened = TRY(with(std::move(database)));
        opened->changing_file = folder + "/zelk.db-wal";
        return opened;
    }();
    if (!state) {
        const Error error = state.error();
        trace("app", "zelk.db can't be used: {} {}", error.name, error.text);
        auto copy = error == "NoSpaceLeft" ? copy_app_database(folder) : fail("");
        // Noted before the empty database may take the copy's place: only a real copy sets
        // `full_folder`, and with it the way back to the file.
        const bool is_copy = copy.has_value();
        if (!copy) copy = open_empty_database();
        if (!copy) std::abort();  // no memory for it
        state = with(*std::move(copy));
        if (!state) std::abort();
        if (is_copy) (*state)->full_folder = folder;
        (*state)->problem = error.text.empty() ? std::string(error.name) : error.text;
    }
    std::unique_ptr<AppStore> store(new AppStore(*std::move(state)));
    // The thread keeps the address of the state, which stays the same because the store owns it
    // through a pointer. If no thread can be started, drafts wait in memory until the destructor
    // writes them.
    auto writer = Thread::start("drafts", [s = store->state_.get()] { s->write_drafts(); });
    if (writer) store->state_->draft_writer = *std::move(writer);
    return store;
}

AppStore::AppStore(std::unique_ptr<State> state) : state_(std::move(state)) {}

AppStore::~AppStore() {
    {
        // Set under the lock, or the writer could miss it between testing its condition and going
        // to sleep.
        std::lock_guard lock(state_->mutex);
        state_->closing = true;
    }
    state_->drafts_changed.notify_all();
    // With `closing` set, `write_drafts` doesn't wait: it writes what there is and returns.
    if (!state_->draft_writer.running()) state_->write_drafts();
}

// The pointer is good only while the returned lock is held, since `return_to_disk` puts another
// database in its place. The holder must not start an edit on the same thread: that takes the same
// lock.
std::unique_lock<std::mutex> AppStore::hold(Database*& database) const {
    database = &state_->database;
    return std::unique_lock(state_->writing);
}

std::string AppStore::problem() const {
    std::lock_guard lock(state_->mutex);
    return state_->problem;
}
const std::string& AppStore::changing_file() const { return state_->changing_file; }

bool AppStore::refresh() {
    // The order matters: first back to the file, then the remembered changes into it, and only
    // then the load, which reads them together with what others wrote there.
    if (state_->return_to_disk())
        (void)change([&](StoreEdit& edit) {
            for (const auto& [key, json] : state_->unsaved_prefs) edit.set_pref(key, json);
            for (const auto& [folder, style] : state_->unsaved_projects)
                edit.set_project_style(folder, style);
        });
    auto read = state_->load();
    if (!read) trace("app", "what others changed can't be read: {}", read.error().text);
    return read.value_or(false);
}

// The lock moves into the edit, so other writers wait until the edit is gone. It has to be
// destroyed on the thread that made it, as a std::mutex is unlocked by its owner.
Result<StoreEdit> AppStore::edit() {
    std::unique_lock lock(state_->writing);
    Transaction transaction = TRY(Transaction::begin(state_->database));
    return StoreEdit(std::make_unique<StoreEdit::State>(*state_, std::move(lock), std::move(transaction)));
}

std::string AppStore::pref(std::string_view key) const {
    std::lock_guard lock(state_->mutex);
    return lookup(state_->prefs, key);
}

Result<void> AppStore::set_pref(std::string_view key, std::string_view json) {
    return change([&](StoreEdit& edit) { edit.set_pref(key, json); });
}

// Anything but "true" and "false" leaves it to the default. Where that is "true", a missing value
// and a stored 7 both give true.
bool AppStore::flag(std::string_view key) const {
    const std::string value = pref(key);
    return value == "true" || (value != "false" && if_not_set(key) == "true");
}

// A stored value of another kind, such as 7, is passed over for the default; without a usable one
// the text is empty.
std::string AppStore::text(std::string_view key) const {
    for (const std::string& json : {pref(key), std::string(if_not_set(key))}) {
        auto value = json::Document::parse(json);
        if (value && value->root().string()) return std::string(value->root().text());
    }
    return {};
}

// A negative number counts as not set: a stored -5 gives the default, or 0 where there is none.
uint64_t AppStore::number(std::string_view key) const {
    for (const std::string& json : {pref(key), std::string(if_not_set(key))}) {
        auto value = json::Document::parse(json);
        if (!value) continue;
        if (auto number = value->root().integer(); number && *number >= 0) return uint64_t(*number);
    }
    return 0;
}

// Unlike `flag`, `text` and `number`, this doesn't look at the default.
std::vector<std::string> AppStore::list(std::string_view key) const { return texts_of(pref(key)); }

Result<void> AppStore::set_flag(std::string_view key, bool value) {
    return set_pref(key, value ? "true" : "false");
}
Result<void> AppStore::set_text(std::string_view key, std::string_view value) {
    return set_pref(key, json::quoted(value));
}

std::vector<ThreadRow> AppStore::threads() const {
    std::lock_guard lock(state_->mutex);
    return state_->threads;
}

Result<void> AppStore::save_threads(std::vector<ThreadRow> rows) {
    std::ranges::sort(rows, newer);
    std::lock_guard write(state_->writing);
    // Both lists are sorted alike, so equal contents compare equal. Skipping the write also spares
    // other processes a reload. `threads` takes `mutex` while `writing` is held, which is the
    // allowed order.
    if (rows == threads()) return {};
    Database& database = state_->database;
    Transaction transaction = TRY(Transaction::begin(database));
    TRY(database.run("DELETE FROM threads"));
    Statement put = TRY(
        database.prepare("INSERT OR REPLACE INTO threads(id, cwd, title, updated) VALUES(?1, ?2, ?3, ?4)"));
    for (const ThreadRow& row : rows)
        TRY(put.bind(1, row.id).bind(2, row.folder).bind(3, row.title).bind(4, row.updated).run());
    TRY(transaction.commit());
    std::lock_guard lock(state_->mutex);
    // Done by hand, because our own writes don't change the version and `load` wouldn't notice
    // them.
    state_->threads = std::move(rows);
    return {};
}

ProjectStyle AppStore::project_style(std::string_view folder) const {
    std::lock_guard lock(state_->mutex);
    auto found = state_->projects.find(folder);
    return found == state_->projects.end() ? ProjectStyle() : found->second;
}

std::string AppStore::draft(std::string_view folder) const {
    std::lock_guard lock(state_->mutex);
    return lookup(state_->drafts, folder);
}

// Returns without waiting for the disk; the writer thread does the rest. An emptied draft leaves
// the copy but is queued as an empty text, which tells `write_draft` to delete the row. An
// unchanged text isn't queued.
void AppStore::save_draft(std::string folder, std::string text) {
    {
        std::lock_guard lock(state_->mutex);
        if (lookup(state_->drafts, folder) == text) return;
        if (text.empty())
            state_->drafts.erase(folder);
        else
            state_->drafts[folder] = text;
        state_->unsaved_drafts[std::move(folder)] = std::move(text);
    }
    state_->drafts_changed.notify_all();
}

}  // namespace zelk::background
