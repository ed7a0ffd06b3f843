/*
 * Opens the SQLite database and brings its tables to the newest form. Each step runs in a
 * transaction of its own and raises a stored version by one, so an interrupted upgrade goes on
 * where it stopped. The same steps build a database in memory, which copy_app_database fills from
 * the file. Triggers in that copy then note which memories change, and return_memories relies on
 * their notes to write those back.
 */
#include "background/store/schema.h"

#include <fcntl.h>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/net/url.h"

namespace zelk::background {
namespace {

// One step of take_step leads from each version below this to the next. A new step needs a case
// there as well: with this number raised alone, the loop in bring_up_to_date would never end.
constexpr int64_t kNewest = 4;

constexpr const char* kFirstTables = R"(
CREATE TABLE IF NOT EXISTS prefs(key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS projects(path TEXT PRIMARY KEY, icon TEXT, color INTEGER NOT NULL DEFAULT 0,
    pinned INTEGER NOT NULL DEFAULT 0, last_used INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS threads(id TEXT PRIMARY KEY, cwd TEXT NOT NULL, title TEXT NOT NULL,
    updated INTEGER NOT NULL DEFAULT 0);
CREATE INDEX IF NOT EXISTS threads_cwd ON threads(cwd);
CREATE TABLE IF NOT EXISTS drafts(cwd TEXT PRIMARY KEY, text TEXT NOT NULL,
    updated INTEGER NOT NULL DEFAULT 0);)";

// AUTOINCREMENT keeps SQLite from giving a deleted memory's id to a later one, so an id in
// changed_memories stands for one memory.
constexpr const char* kMemories = R"(
CREATE TABLE IF NOT EXISTS memories(id INTEGER PRIMARY KEY AUTOINCREMENT, scope TEXT NOT NULL DEFAULT 'global',
    project_path TEXT NOT NULL DEFAULT '', category TEXT NOT NULL DEFAULT 'note', content TEXT NOT NULL,
    tags TEXT NOT NULL DEFAULT '', enabled INTEGER NOT NULL DEFAULT 1, created_ms INTEGER NOT NULL DEFAULT 0,
    updated_ms INTEGER NOT NULL DEFAULT 0);
CREATE INDEX IF NOT EXISTS memories_scope_project ON memories(scope, project_path);)";

// db_id, page_id and parent_id have no REFERENCES: SQLite doesn't check them, although
// foreign_keys is on.
constexpr const char* kAttention = R"(
CREATE TABLE IF NOT EXISTS attention_pages(id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL,
    icon TEXT NOT NULL DEFAULT 'file', parent_id INTEGER, content_md TEXT NOT NULL DEFAULT '',
    pinned INTEGER NOT NULL DEFAULT 0, updated_ms INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS attention_tasks(id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'todo', priority TEXT NOT NULL DEFAULT 'medium', page_id INTEGER,
    due_date TEXT NOT NULL DEFAULT '', tags TEXT NOT NULL DEFAULT '', notes TEXT NOT NULL DEFAULT '',
    created_by TEXT NOT NULL DEFAULT 'user', updated_ms INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS attention_databases(id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL,
    columns_json TEXT NOT NULL DEFAULT '["Item","Owner","Status"]', view_mode TEXT NOT NULL DEFAULT 'table');
CREATE TABLE IF NOT EXISTS attention_rows(id INTEGER PRIMARY KEY AUTOINCREMENT, db_id INTEGER NOT NULL,
    cells_json TEXT NOT NULL DEFAULT '[]', status TEXT NOT NULL DEFAULT 'Todo',
    updated_ms INTEGER NOT NULL DEFAULT 0);
CREATE INDEX IF NOT EXISTS attention_rows_db ON attention_rows(db_id);)";

// Text that isn't JSON, such as that of a missing file, takes over nothing, and the step still
// counts as done. Rows that are there already win over the old settings.
Result<void> take_over(Database& database, const std::string& app_json) {
    auto old = json::Document::parse(app_json);
    if (!old) return {};
    Statement pref = TRY(database.prepare("INSERT OR IGNORE INTO prefs(key, value) VALUES(?1, ?2)"));
    for (const char* key : {"onboarded", "notifications", "language"}) {
        json::Value value = old->root()[key];
        if (value) TRY(pref.bind(1, key).bind(2, json::compact(value)).run());
    }
    Statement project = TRY(database.prepare(
        "INSERT OR IGNORE INTO projects(path, icon, color, pinned, last_used) VALUES(?1, ?2, ?3, 0, 0)"));
    for (const json::Member& member : old->root()["projects"].members()) {
        project.bind(1, member.key);
        auto icon = member.value["icon"].string();
        // The statement is used again for each project and keeps its bound values. Without the
        // null, a project that has no icon would get that of the one before.
        icon ? project.bind(2, *icon) : project.bind_null(2);
        auto colour = member.value["color"].integer().value_or(0);
        TRY(project.bind(3, colour < 0 ? 0 : colour).run());
    }
    return {};
}

// MAX of an empty table is NULL, so a new database counts as version 0. There is a row in any
// case.
Result<int64_t> known_version(Database& database) {
    Statement current = TRY(database.prepare("SELECT COALESCE(MAX(version), 0) FROM schema_version"));
    TRY(current.next());
    return current.integer(0);
}

Result<void> take_step(Database& database, const std::string& app_json) {
    Transaction transaction = TRY(Transaction::begin(database));
    // Read again inside the transaction: if the other process has done the last step meanwhile,
    // the default case leaves without a change.
    const int64_t from = TRY(known_version(database));  // another process may be at it as well
    switch (from) {
        case 0: TRY(database.run(kFirstTables)); break;
        case 1: TRY(take_over(database, app_json)); break;
        case 2: TRY(database.run(kMemories)); break;
        case 3: TRY(database.run(kAttention)); break;
        default: return {};
    }
    // The number changes in the same transaction as the tables. From 2, the memories are made and
    // the single row becomes 3.
    TRY(database.run("DELETE FROM schema_version"));
    Statement version = TRY(database.prepare("INSERT INTO schema_version(version) VALUES(?1)"));
    TRY(version.bind(1, from + 1).run());
    return transaction.commit();
}

Result<void> bring_up_to_date(Database& database, const std::string& app_json) {
    // These come before the first transaction, as SQLite ignores foreign_keys within one. It also
    // forgets that setting with the connection, so it's made at each opening.
    TRY(database.run("PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; PRAGMA foreign_keys=ON;"));
    TRY(database.run("CREATE TABLE IF NOT EXISTS schema_version(version INTEGER NOT NULL)"));
    while (TRY(known_version(database)) < kNewest) TRY(take_step(database, app_json));
    return {};
}

}  // namespace

Result<Database> open_app_database(const std::string& folder) {
    // The path below would otherwise be "/zelk.db", in the root folder.
    if (folder.empty()) return fail("NoHomeFolder", "there is no home folder");
    const Folder home = TRY(Folder::open(folder, Folder::Mode::repair_private, true));
    // SQLite would let others read it. One that is there isn't opened: to close it would end all locks that
    // this process has on it, also those of another store.
    const bool is_there = TRY(home.exists("zelk.db"));
    if (!is_there) TRY(home.file("zelk.db", O_RDWR | O_CREAT));
    Database database = TRY(Database::open(folder + "/zelk.db"));
    // The first versions of the window kept their settings there: taken over once.
    TRY(bring_up_to_date(database, read_file(folder + "/app.json", 1 << 20).value_or("")));
    return database;
}

Result<Database> open_empty_database() {
    Database database = TRY(Database::open(":memory:"));
    TRY(bring_up_to_date(database, ""));
    return database;
}

Result<Database> copy_app_database(const std::string& folder) {
    Database copy = TRY(open_empty_database());
    Statement attach = TRY(copy.prepare("ATTACH ?1 AS kept"));
    // As a URI, the path needs its special characters encoded: a "?" in a folder's name would
    // begin the parameters. With immutable=1 SQLite takes no locks and makes no files beside it.
    TRY(attach.bind(1, "file:" + percent_encode(folder + "/zelk.db", "/-._~") + "?immutable=1").run());
    // SELECT * goes by position, so both sides need the same columns in the same order. The
    // triggers come after the copying, or else all copied memories would count as changed. The
    // first note on an id stays: one that is added and then edited is still new.
    TRY(copy.run(
        "INSERT INTO prefs SELECT * FROM kept.prefs; INSERT INTO projects SELECT * FROM kept.projects;"
        "INSERT INTO threads SELECT * FROM kept.threads; INSERT INTO drafts SELECT * FROM kept.drafts;"
        "INSERT INTO memories SELECT * FROM kept.memories; DETACH kept;"
        "CREATE TABLE changed_memories(id INTEGER PRIMARY KEY, is_new INTEGER);"
        "CREATE TRIGGER memory_added AFTER INSERT ON memories BEGIN INSERT INTO changed_memories "
        "SELECT NEW.id, 1 WHERE NEW.id NOT IN (SELECT id FROM changed_memories); END;"
        "CREATE TRIGGER memory_changed AFTER UPDATE ON memories BEGIN INSERT INTO changed_memories "
        "SELECT NEW.id, 0 WHERE NEW.id NOT IN (SELECT id FROM changed_memories); END;"
        "CREATE TRIGGER memory_deleted AFTER DELETE ON memories BEGIN INSERT INTO changed_memories "
        "SELECT OLD.id, 0 WHERE OLD.id NOT IN (SELECT id FROM changed_memories); END;"));
    return copy;
}

// If 7 was edited, 8 deleted and 9 added, 7 and 8 are deleted from the file, then 7 is written
// with its old id and 9 with a fresh one. For 7, the copy wins over what the file got meanwhile.
// The notes aren't cleared, so call this once for a copy.
Result<void> return_memories(Database& copy, const std::string& folder) {
    Statement attach = TRY(copy.prepare("ATTACH ?1 AS kept"));
    TRY(attach.bind(1, folder + "/zelk.db").run());
    // A function of its own, so that the transaction is over before DETACH, which SQLite refuses
    // within one, and so that a failure gets there too.
    const auto returned = [&]() -> Result<void> {
        Transaction whole = TRY(Transaction::begin(copy));
        // Others may have given the numbers of the new ones to theirs.
        TRY(copy.run(
            "DELETE FROM kept.memories WHERE id IN (SELECT id FROM changed_memories WHERE NOT is_new);"
            "INSERT INTO kept.memories(id, scope, project_path, category, content, tags, enabled, "
            "created_ms, updated_ms) SELECT iif(is_new, NULL, id), scope, project_path, category, content, "
            "tags, enabled, created_ms, updated_ms FROM main.memories JOIN changed_memories USING(id)"));
        return whole.commit();
    }();
    (void)copy.run("DETACH kept");
    return returned;
}

}  // namespace zelk::background
