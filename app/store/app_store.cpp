/*
 * Keeps preferences, project styles, threads and drafts in a SQLite database and answers reads
 * from copies in memory. Setters hold `writing` for the whole change, write the database first and
 * then update the copy under `mutex`, so a failed write leaves the copy as it was. Drafts go the
 * other way round: the copy changes at once and a background thread writes them in batches. When
 * the database can't be opened, the store runs on an empty one in memory and says why through
 * problem().
 */
#include "app/store/app_store.h"

#include <fcntl.h>

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <tuple>

#include "app/store/database.h"
#include "app/store/schema.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

// The wait between the first unsaved draft and the write, during which more keys can join the
// batch.
constexpr auto kDraftPause = std::chrono::milliseconds(180);

using Texts = std::map<std::string, std::string, std::less<>>;

// A missing key and an empty value look the same to the caller. save_draft() relies on this.
std::string lookup(const Texts& texts, std::string_view key) {
    auto found = texts.find(key);
    return found == texts.end() ? std::string() : found->second;
}

// The later `updated` comes first, and equal times go by the smaller id: 20 comes before 10, and
// at 20 and 20 "a" comes before "b". The swapped ids in the two ties do this. The order has to be
// the same for the same rows, because save_threads() compares sorted lists.
bool newer(const ThreadRow& a, const ThreadRow& b) {
    return std::tie(b.updated, a.id) < std::tie(a.updated, b.id);
}

}  // namespace

struct AppStore::State {
    explicit State(Database opened) : database(std::move(opened)) {}

    std::mutex writing;  // held for a whole change, on the disk and in the copies; taken before `mutex`
    Database database;

    mutable std::mutex mutex;  // of the copies that readers see
    Texts prefs, drafts;
    std::vector<ThreadRow> threads;
    std::map<std::string, ProjectStyle, std::less<>> projects;

    // Holds the latest text for each folder, so several changes to one draft need a single write.
    // An empty text stands for a row to delete.
    Texts unsaved_drafts;  // newer than those on disk
    std::condition_variable drafts_changed;
    bool closing = false;

    // Set in open() before the writer thread starts and not changed later, which is why problem()
    // reads it without a lock.
    std::string problem;
    Thread draft_writer;  // last: it uses all of the above

    Result<void> load();
    void write_drafts();
    Result<void> write_draft(std::string_view folder, std::string_view text);
};

// Runs before the store is handed out, so it takes no lock. Any statement that fails ends it, and
// open() then falls back to the database in memory.
Result<void> AppStore::State::load() {
    Statement rows = TRY(database.prepare("SELECT key, value FROM prefs"));
    // A value that is not JSON is left out, so the pref reads as unset, while its row stays in the
    // table.
    while (TRY(rows.next()))
        if (std::string value = rows.text(1); json::Document::parse(value)) prefs[rows.text(0)] = value;
    // set_project_style() stores an empty icon as NULL, and COALESCE turns it back into an empty
    // string.
    rows = TRY(database.prepare("SELECT path, COALESCE(icon, ''), color, pinned FROM projects"));
    while (TRY(rows.next()))
        projects[rows.text(0)] = {rows.text(1), static_cast<uint32_t>(rows.integer(2)), rows.integer(3) != 0};
    rows = TRY(database.prepare("SELECT id, cwd, title, updated FROM threads"));
    while (TRY(rows.next())) threads.push_back({rows.text(0), rows.text(1), rows.text(2), rows.integer(3)});
    // The same order as in save_threads(), or its comparison would find a difference where there
    // is none.
    std::ranges::sort(threads, newer);
    rows = TRY(database.prepare("SELECT cwd, text FROM drafts"));
    while (TRY(rows.next())) drafts[rows.text(0)] = rows.text(1);
    return {};
}

// A burst of keys costs one write. What waits when the store closes is written at once.
void AppStore::State::write_drafts() {
    std::unique_lock lock(mutex);
    while (true) {
        // Testing `closing` here lets the thread wake and end even when no draft waits.
        drafts_changed.wait(lock, [&] { return closing || !unsaved_drafts.empty(); });
        // Only closing cuts this pause short; new drafts just gather. Keys at 0, 50 and 100 ms go
        // out together at about 180 ms. The pause counts from the first key, not the last, so
        // steady typing still reaches the disk.
        drafts_changed.wait_for(lock, kDraftPause, [&] { return closing; });
        // Read before the lock is let go. If closing begins during the write, `last` is still
        // false and the loop goes round once more, without waiting, to take what came in
        // meanwhile.
        const bool last = closing;
        // Leaves an empty map behind, in which drafts saved during the write collect for the next
        // round.
        Texts batch = std::exchange(unsaved_drafts, {});
        // write_draft() takes `writing`, which must come before `mutex`, so `mutex` can't be held
        // here. Readers also don't wait for the disk this way.
        lock.unlock();
        for (const auto& [folder, text] : batch)
            if (auto written = write_draft(folder, text); !written)
                trace("app", "a draft is not saved: {}", written.error().text);
        lock.lock();
        if (last && unsaved_drafts.empty()) return;
    }
}

Result<void> AppStore::State::write_draft(std::string_view folder, std::string_view text) {
    std::lock_guard lock(writing);
    // A cleared draft loses its row, so load() doesn't bring back an empty one.
    if (text.empty()) {
        Statement remove = TRY(database.prepare("DELETE FROM drafts WHERE cwd=?1"));
        return remove.bind(1, folder).run();
    }
    Statement put =
        TRY(database.prepare("INSERT INTO drafts(cwd, text, updated) VALUES(?1, ?2, ?3) ON CONFLICT(cwd) DO "
                             "UPDATE SET text=excluded.text, updated=excluded.updated"));
    return put.bind(1, folder).bind(2, text).bind(3, wall_ms()).run();
}

// Gives back a usable store or aborts; callers learn of a fallback only from problem(). The first
// lambda opens one database and fills a State from it, and serves both the file and the fallback.
std::unique_ptr<AppStore> AppStore::open(const std::string& folder) {
    auto open_at = [](const std::string& path,
                      const std::string& app_json) -> Result<std::unique_ptr<State>> {
        Database database = TRY(Database::open(path));
        TRY(database.run("PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; PRAGMA foreign_keys=ON;"));
        // The tables have to be in their present form before load() reads them.
        TRY(bring_up_to_date(database, app_json));
        auto state = std::make_unique<State>(std::move(database));
        TRY(state->load());
        return state;
    };
    // A lambda called on the spot, so that each TRY inside ends only this attempt and every
    // failure arrives at the one check below.
    auto state = [&]() -> Result<std::unique_ptr<State>> {
        if (folder.empty()) return fail("NoHomeFolder", "there is no home folder");
        Folder home = TRY(Folder::open(folder, Folder::Mode::repair_private, true));
        TRY(home.file("zelk.db", O_RDWR | O_CREAT));  // SQLite would let others read it
        return open_at(folder + "/zelk.db", read_file(folder + "/app.json", 1 << 20).value_or(""));
    }();
    if (!state) {
        // A copy, because `state` is assigned anew below while the error text is still needed for
        // `problem`.
        const Error error = state.error();
        trace("app", "zelk.db can't be used: {} {}", error.name, error.text);
        // What is stored from here on lasts only as long as this store.
        state = open_at(":memory:", "");
        if (!state) std::abort();  // no memory for an empty database
        (*state)->problem = error.text.empty() ? std::string(error.name) : error.text;
    }
    std::unique_ptr<AppStore> store(new AppStore(*std::move(state)));
    // The thread holds a plain pointer to the State. It lives on the heap, so moving the store's
    // unique_ptr doesn't move it. If the thread doesn't start, drafts wait in `unsaved_drafts`
    // until the destructor writes them.
    auto writer = Thread::start("drafts", [s = store->state_.get()] { s->write_drafts(); });
    if (writer) store->state_->draft_writer = *std::move(writer);
    return store;
}

AppStore::AppStore(std::unique_ptr<State> state) : state_(std::move(state)) {}

AppStore::~AppStore() {
    {
        // Changed under the mutex, so the writer can't miss it between testing its condition and
        // going to sleep.
        std::lock_guard lock(state_->mutex);
        state_->closing = true;
    }
    state_->drafts_changed.notify_all();
    // Without a thread the last batch is written here. `closing` is already true, so neither wait
    // holds it up and the loop ends after one round.
    if (!state_->draft_writer.running()) state_->write_drafts();
}

const std::string& AppStore::problem() const { return state_->problem; }

std::string AppStore::pref(std::string_view key) const {
    std::lock_guard lock(state_->mutex);
    return lookup(state_->prefs, key);
}

// `json` is stored as it comes and must be valid JSON: load() skips anything else at the next
// start, though pref() would return it until then.
Result<void> AppStore::set_pref(std::string_view key, std::string_view json) {
    std::lock_guard write(state_->writing);
    Statement put =
        TRY(state_->database.prepare("INSERT INTO prefs(key, value) VALUES(?1, ?2) ON CONFLICT(key) DO "
                                     "UPDATE SET value=excluded.value"));
    TRY(put.bind(1, key).bind(2, json).run());
    std::lock_guard lock(state_->mutex);
    state_->prefs.insert_or_assign(std::string(key), std::string(json));
    return {};
}

// Compares the JSON text itself. Only an exact "true" or "false" decides; an unset pref or any
// other value gives `otherwise`.
bool AppStore::flag(std::string_view key, bool otherwise) const {
    std::string value = pref(key);
    return value == "true" || (value != "false" && otherwise);
}

std::string AppStore::text(std::string_view key) const {
    auto value = json::Document::parse(pref(key));
    return value ? std::string(value->root().text()) : std::string();
}

// All or nothing: ["a", 1] gives an empty list, not just "a".
std::vector<std::string> AppStore::list(std::string_view key) const {
    std::vector<std::string> values;
    auto value = json::Document::parse(pref(key));
    if (!value) return values;
    for (json::Value item : value->root().items()) {
        if (!item.string()) return {};
        values.emplace_back(item.text());
    }
    return values;
}

Result<void> AppStore::set_flag(std::string_view key, bool value) {
    return set_pref(key, value ? "true" : "false");
}
Result<void> AppStore::set_text(std::string_view key, std::string_view value) {
    return set_pref(key, json::quoted(value));
}
Result<void> AppStore::set_list(std::string_view key, const std::vector<std::string>& values) {
    std::string out;
    json::Writer writer(out);
    writer.begin_array();
    for (const std::string& value : values) writer.value(value);
    writer.end_array();
    return set_pref(key, out);
}

std::vector<ThreadRow> AppStore::threads() const {
    std::lock_guard lock(state_->mutex);
    return state_->threads;
}

Result<void> AppStore::save_threads(std::vector<ThreadRow> rows) {
    std::ranges::sort(rows, newer);
    std::lock_guard write(state_->writing);
    // Saves rewriting the table when nothing changed. threads() takes `mutex` while `writing` is
    // held, which is the allowed order, and `writing` keeps the copy from changing between this
    // test and the end of the save.
    if (rows == threads()) return {};
    Database& database = state_->database;
    // The table is emptied and filled again in one transaction, so the file holds either the old
    // rows or the new ones. The copy changes only after the commit.
    Transaction transaction = TRY(Transaction::begin(database));
    TRY(database.run("DELETE FROM threads"));
    Statement put = TRY(
        database.prepare("INSERT OR REPLACE INTO threads(id, cwd, title, updated) VALUES(?1, ?2, ?3, ?4)"));
    for (const ThreadRow& row : rows)
        TRY(put.bind(1, row.id).bind(2, row.folder).bind(3, row.title).bind(4, row.updated).run());
    TRY(transaction.commit());
    std::lock_guard lock(state_->mutex);
    state_->threads = std::move(rows);
    return {};
}

ProjectStyle AppStore::project_style(std::string_view folder) const {
    std::lock_guard lock(state_->mutex);
    auto found = state_->projects.find(folder);
    return found == state_->projects.end() ? ProjectStyle() : found->second;
}

Result<void> AppStore::set_project_style(std::string_view folder, const ProjectStyle& style) {
    std::lock_guard write(state_->writing);
    Statement put = TRY(state_->database.prepare(
        "INSERT INTO projects(path, icon, color, pinned) VALUES(?1, ?2, ?3, ?4) ON CONFLICT(path) DO "
        "UPDATE SET icon=excluded.icon, color=excluded.color, pinned=excluded.pinned"));
    put.bind(1, folder);
    style.icon.empty() ? put.bind_null(2) : put.bind(2, style.icon);
    // The colour is an unsigned 32-bit number, so it is widened to 64 bits: 4294967295 stays
    // positive and load() narrows it back unchanged.
    TRY(put.bind(3, int64_t{style.colour}).bind(4, int64_t{style.pinned}).run());
    std::lock_guard lock(state_->mutex);
    state_->projects.insert_or_assign(std::string(folder), style);
    return {};
}

std::string AppStore::draft(std::string_view folder) const {
    std::lock_guard lock(state_->mutex);
    return lookup(state_->drafts, folder);
}

// Returns without touching the disk; draft() shows the new text at once.
void AppStore::save_draft(std::string folder, std::string text) {
    {
        std::lock_guard lock(state_->mutex);
        // Clearing a draft that doesn't exist also ends here, since a missing one reads as empty.
        if (lookup(state_->drafts, folder) == text) return;
        if (text.empty())
            state_->drafts.erase(folder);
        else
            state_->drafts[folder] = text;
        // An empty text is queued too, or the old row would stay. The moves come last because both
        // strings are used above.
        state_->unsaved_drafts[std::move(folder)] = std::move(text);
    }
    state_->drafts_changed.notify_all();
}

}  // namespace zelk::app
