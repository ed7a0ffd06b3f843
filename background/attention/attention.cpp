/*
 * Keeps tasks, pages, tables and their rows in one SQLite database, which is opened on first use
 * and then shared. Public methods check and tidy their input first, then take mutex_, get the
 * connection from open() and run their statements. The helpers open() and set() take no lock and
 * rely on the caller holding it. Changes travel as pairs of column and text through change() to
 * set(), inside one transaction. Values are bound as parameters, while table names, column names
 * and rules go into the SQL text and must come from the code itself.
 */
#include "background/attention/attention.h"

#include <fmt/format.h>

#include <algorithm>

#include "background/store/schema.h"
#include "base/error_words.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"

namespace zelk::background {
namespace {

std::string texts_json(const std::vector<std::string>& texts) {
    std::string json;
    json::Writer out(json);
    out.begin_array();
    for (const std::string& text : texts) out.value(text);
    out.end_array();
    return json;
}

// One bad item drops the whole list: ["a", 1] gives no texts, not just "a". Text that can't be
// parsed gives an empty list too, so callers can't tell it from a stored empty one. The texts are
// copied out because the document ends with this function.
std::vector<std::string> texts_of(std::string json) {  // none unless all are texts
    std::vector<std::string> texts;
    const auto document = json::Document::parse(std::move(json));
    if (!document) return texts;
    for (json::Value item : document->root().items()) {
        if (!item.string()) return {};
        texts.emplace_back(item.text());
    }
    return texts;
}

std::vector<std::string> usual_columns() { return {"Item", "Owner", "Status"}; }

// Blank counts as empty, so "  " gives the fallback; other text comes back trimmed.
std::string or_else(std::string_view text, std::string_view otherwise) {
    text = trim(text);
    return std::string(text.empty() ? otherwise : text);
}

// Together with bind() below, this maps a missing id to SQL NULL and back, so that no number has
// to stand for "none".
std::optional<int64_t> reference(const Statement& row, int column) {
    return row.is_null(column) ? std::nullopt : std::optional(row.integer(column));
}
void bind(Statement& statement, int place, std::optional<int64_t> id) {
    id ? statement.bind(place, *id) : statement.bind_null(place);
}

// SQLite keeps this id per connection, and the connection is shared. Call it right after the
// INSERT and under the same lock, or another thread's insert could supply the id.
Result<int64_t> last_id(Database& database) {
    Statement id = TRY(database.prepare("SELECT last_insert_rowid()"));
    TRY(id.next());
    return id.integer(0);
}

Result<bool> is_there(Database& database, std::string_view table, int64_t id) {
    // A parameter can't stand for a table name in SQL, so the name is formatted in and just the id
    // is bound.
    Statement row = TRY(database.prepare(fmt::format("SELECT 1 FROM {} WHERE id=?1", table)));
    row.bind(1, id);
    return row.next();
}

// Nothing means that the page doesn't exist; an existing page without text gives an empty string.
// save_written_page depends on the difference.
Result<std::optional<std::string>> text_of_page(Database& database, int64_t id) {
    Statement page = TRY(database.prepare("SELECT content_md FROM attention_pages WHERE id=?1"));
    page.bind(1, id);
    if (!TRY(page.next())) return std::nullopt;
    return page.text(0);
}

std::unexpected<Error> no_such_record() { return fail("NoSuchRecord", "Query returned no rows"); }

constexpr const char* kPages = "attention_pages";
// Sorts by status, then priority, then latest change, so a low task in progress comes before an
// urgent one still to do. Unknown words share the last rank, with done tasks or low priorities.
// tasks() reads the columns by number, so their order here matters.
constexpr std::string_view kTasks =
    "SELECT id, title, status, priority, page_id, due_date, tags, notes, created_by, updated_ms FROM "
    "attention_tasks ORDER BY CASE status WHEN 'in_progress' THEN 0 WHEN 'todo' THEN 1 ELSE 2 END, CASE "
    "priority WHEN 'urgent' THEN 0 WHEN 'high' THEN 1 WHEN 'medium' THEN 2 ELSE 3 END, updated_ms DESC";

// A negative stored time is read as 0.
int64_t moment(const Statement& row, int column) { return std::max<int64_t>(row.integer(column), 0); }

// " HIGH " becomes "high"; an empty or unknown word becomes "medium".
std::string normalize_task_priority(std::string_view priority) {
    std::string word = lower_ascii(trim(priority));
    return is_one_of(word, {"low", "high", "urgent"}) ? word : "medium";
}

}  // namespace

std::string normalize_task_status(std::string_view status) {
    const std::string word = lower_ascii(trim(status));
    if (is_one_of(word, {"done", "complete", "completed"})) return "done";
    return is_one_of(word, {"doing", "in_progress", "in progress"}) ? "in_progress" : "todo";
}

std::string_view next_status(std::string_view status) {
    return status == "todo" ? "in_progress" : status == "in_progress" ? "done" : "todo";
}

Result<Database*> Attention::open() {
    // A failed attempt leaves database_ empty, so the next call tries again. The pointer handed
    // out leads into this member and is to be used under the lock.
    if (!database_) {
        auto opened = open_app_database(folder_);
        if (!opened) return fail(opened.error().name, error_notice(opened.error()));
        database_ = *std::move(opened);
    }
    return &*database_;
}

Result<std::vector<AttentionTask>> Attention::tasks() {
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    Statement row = TRY(database->prepare(kTasks));
    std::vector<AttentionTask> tasks;
    // An error on the way returns at once and drops the tasks read so far, so a caller never takes
    // half a list for the whole.
    while (TRY(row.next()))
        tasks.push_back({.id = row.integer(0),
                         .title = row.text(1),
                         .status = row.text(2),
                         .priority = row.text(3),
                         .page_id = reference(row, 4),
                         .due_date = row.text(5),
                         .tags = row.text(6),
                         .notes = row.text(7),
                         .created_by = row.text(8),
                         .updated_ms = moment(row, 9)});
    return tasks;
}

Result<std::vector<AttentionPage>> Attention::pages() {
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    // Pinned pages come first, and within each group the one changed last.
    Statement row =
        TRY(database->prepare("SELECT id, title, icon, parent_id, content_md, pinned, updated_ms FROM "
                              "attention_pages ORDER BY pinned DESC, updated_ms DESC"));
    std::vector<AttentionPage> pages;
    while (TRY(row.next()))
        pages.push_back({.id = row.integer(0),
                         .title = row.text(1),
                         .icon = row.text(2),
                         .parent_id = reference(row, 3),
                         .content_md = row.text(4),
                         .pinned = row.integer(5) != 0,
                         .updated_ms = moment(row, 6)});
    return pages;
}

Result<std::vector<AttentionTable>> Attention::tables() {
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    Statement row = TRY(
        database->prepare("SELECT id, name, columns_json, view_mode FROM attention_databases ORDER BY id"));
    std::vector<AttentionTable> tables;
    while (TRY(row.next())) {
        std::vector<std::string> columns = texts_of(row.text(2));
        // The usual columns stand in when the stored list is empty or unreadable. They're just
        // returned, not written back.
        tables.push_back({.id = row.integer(0),
                          .name = row.text(1),
                          .columns = columns.empty() ? usual_columns() : std::move(columns),
                          .view_mode = row.text(3)});
    }
    return tables;
}

Result<std::vector<AttentionRow>> Attention::rows(int64_t table) {
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    Statement row = TRY(database->prepare(
        "SELECT id, db_id, cells_json, status, updated_ms FROM attention_rows WHERE db_id=?1 ORDER BY id"));
    // No check that the table exists: an unknown id gives an empty list, whereas add_row reports
    // it as an error.
    row.bind(1, table);
    std::vector<AttentionRow> rows;
    while (TRY(row.next()))
        rows.push_back({.id = row.integer(0),
                        .table_id = row.integer(1),
                        .cells = texts_of(row.text(2)),
                        .status = row.text(3),
                        .updated_ms = moment(row, 4)});
    return rows;
}

Result<AttentionTask> Attention::add_task(AttentionTask task) {
    task.title = trim(task.title);
    if (task.title.empty()) return fail("MissingTitle", "Task title is required");
    task.status = "todo";
    task.priority = normalize_task_priority(task.priority);
    task.created_by = task.created_by == "agent" ? "agent" : "user";
    for (std::string* text : {&task.due_date, &task.tags, &task.notes}) *text = std::string(trim(*text));
    task.updated_ms = wall_ms();
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    Statement put = TRY(database->prepare(
        "INSERT INTO attention_tasks(title, status, priority, page_id, due_date, tags, notes, created_by, "
        "updated_ms) VALUES(?1, 'todo', ?2, ?3, ?4, ?5, ?6, ?7, ?8)"));
    put.bind(1, task.title).bind(2, task.priority).bind(4, task.due_date).bind(5, task.tags);
    put.bind(6, task.notes).bind(7, task.created_by).bind(8, task.updated_ms);
    // Bound apart from the others because it may be NULL.
    bind(put, 3, task.page_id);
    TRY(put.run());
    task.id = TRY(last_id(*database));
    return task;
}

Result<AttentionPage> Attention::add_page(AttentionPage page) {
    page.title = or_else(page.title, "Untitled");
    page.icon = or_else(page.icon, "file");
    // Matches the 0 written in the SQL, so a new page starts unpinned even if the caller asked
    // otherwise. The content, unlike title and icon, is stored untrimmed.
    page.pinned = false;
    page.updated_ms = wall_ms();
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    Statement put = TRY(database->prepare(
        "INSERT INTO attention_pages(title, icon, parent_id, content_md, pinned, updated_ms) VALUES(?1, ?2, "
        "?3, ?4, 0, ?5)"));
    put.bind(1, page.title).bind(2, page.icon).bind(4, page.content_md).bind(5, page.updated_ms);
    bind(put, 3, page.parent_id);
    TRY(put.run());
    page.id = TRY(last_id(*database));
    return page;
}

Result<AttentionTable> Attention::add_table(AttentionTable table) {
    table.name = or_else(table.name, "Untitled Database");
    if (table.columns.empty()) table.columns = usual_columns();
    // Any mode but "board" turns into "table".
    if (table.view_mode != "board") table.view_mode = "table";
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    Statement put = TRY(database->prepare(
        "INSERT INTO attention_databases(name, columns_json, view_mode) VALUES(?1, ?2, ?3)"));
    TRY(put.bind(1, table.name).bind(2, texts_json(table.columns)).bind(3, table.view_mode).run());
    table.id = TRY(last_id(*database));
    return table;
}

Result<AttentionRow> Attention::add_row(AttentionRow row) {
    row.status = or_else(row.status, "Todo");
    row.updated_ms = wall_ms();
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    // Asked under the same lock as the insert, so that an unknown table gives a clear error and no
    // row is written.
    if (!TRY(is_there(*database, "attention_databases", row.table_id)))
        return fail("NoSuchTable", fmt::format("Database {} not found", row.table_id));
    Statement put = TRY(database->prepare(
        "INSERT INTO attention_rows(db_id, cells_json, status, updated_ms) VALUES(?1, ?2, ?3, ?4)"));
    TRY(put.bind(1, row.table_id)
            .bind(2, texts_json(row.cells))
            .bind(3, row.status)
            .bind(4, row.updated_ms)
            .run());
    row.id = TRY(last_id(*database));
    return row;
}

// `columns`: our own names, never anybody's words.
Result<void> Attention::set(Database& database, const char* table, int64_t id, const Columns& columns) {
    // An UPDATE that matches no row is no error in SQL, so a missing record has to be found
    // beforehand. The caller holds the lock and an open transaction, since each column gets its
    // own UPDATE.
    if (!TRY(is_there(database, table, id))) return no_such_record();
    // Taken once, so that the columns changed together carry the same time. With no columns at all
    // nothing is written and the old time stays.
    const int64_t now = wall_ms();
    for (const auto& [column, value] : columns) {
        Statement change = TRY(
            database.prepare(fmt::format("UPDATE {} SET {}=?1, updated_ms=?2 WHERE id=?3", table, column)));
        TRY(change.bind(1, value).bind(2, now).bind(3, id).run());
    }
    return {};
}

Result<void> Attention::change(const char* table, int64_t id, const Columns& columns) {
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    // The commit comes after the last column. If one fails, the function returns before it, so a
    // record isn't committed half changed.
    Transaction transaction = TRY(Transaction::begin(*database));
    TRY(set(*database, table, id, columns));
    return transaction.commit();
}

// Fields that aren't set stay as they are. A title that is given must not be blank, but the date,
// tags and notes may be emptied. Status and priority are normalized, so "complete" is stored as
// "done".
Result<void> Attention::change_task(int64_t id, const TaskChange& wanted) {
    Columns columns;
    if (wanted.title) {
        if (trim(*wanted.title).empty()) return fail("MissingTitle", "Task title cannot be empty");
        columns.emplace_back("title", trim(*wanted.title));
    }
    if (wanted.status) columns.emplace_back("status", normalize_task_status(*wanted.status));
    if (wanted.priority) columns.emplace_back("priority", normalize_task_priority(*wanted.priority));
    if (wanted.due_date) columns.emplace_back("due_date", trim(*wanted.due_date));
    if (wanted.tags) columns.emplace_back("tags", trim(*wanted.tags));
    if (wanted.notes) columns.emplace_back("notes", trim(*wanted.notes));
    return change("attention_tasks", id, columns);
}

// Shared by change_page and save_written_page, so both refuse a blank title. Pinned goes in as "1"
// or "0" because the pairs carry text; pages() reads it back as a number.
Result<Attention::Columns> Attention::columns_of(const PageChange& wanted) {
    Columns columns;
    if (wanted.title) {
        if (trim(*wanted.title).empty()) return fail("MissingTitle", "Page title cannot be empty");
        columns.emplace_back("title", trim(*wanted.title));
    }
    if (wanted.content_md) columns.emplace_back("content_md", *wanted.content_md);
    if (wanted.pinned) columns.emplace_back("pinned", *wanted.pinned ? "1" : "0");
    return columns;
}

Result<void> Attention::change_page(int64_t id, const PageChange& wanted) {
    const Columns columns = TRY(columns_of(wanted));
    return change(kPages, id, columns);
}

// Writes a page without losing text that someone else stored meanwhile. `seen` is the text the
// writer last knew. The id returned may be a new one, so the caller must go on with that.
Result<int64_t> Attention::save_written_page(int64_t id, const PageChange& written, std::string_view seen) {
    const Columns columns = TRY(columns_of(written));
    {
        std::lock_guard lock(mutex_);
        Database* database = TRY(open());
        Transaction transaction = TRY(Transaction::begin(*database));
        const std::optional<std::string> now = TRY(text_of_page(*database, id));
        if (now) {
            // With "a" seen, "b" stored and "c" written, "b" is kept in a copy whose title ends in
            // " (2)". Blank text isn't worth a copy, and text equal to what was seen or is being
            // written needs none.
            if (!trim(*now).empty() && *now != seen && *now != written.content_md) {
                Statement keep = TRY(database->prepare(
                    "INSERT INTO attention_pages(title, icon, parent_id, content_md, updated_ms) "
                    "SELECT title || ' (2)', icon, parent_id, content_md, updated_ms "
                    "FROM attention_pages WHERE id=?1"));
                TRY(keep.bind(1, id).run());
            }
            // Has to follow the copy, which reads the page from the database and would otherwise
            // pick up the new text.
            TRY(set(*database, kPages, id, columns));
            TRY(transaction.commit());
            return id;
        }
    }
    // Reached when the page is gone. The block above has ended and released the lock, which
    // add_page takes itself. Without a title the page becomes "Untitled".
    const AttentionPage page = TRY(add_page(
        {.title = written.title.value_or(""), .icon = {}, .content_md = written.content_md.value_or("")}));
    return page.id;
}

Result<void> Attention::change_row(int64_t id, const RowChange& wanted) {
    Columns columns;
    // The cells are replaced as a whole list, so the caller passes the unchanged ones too. Status
    // is free text here, unlike that of tasks.
    if (wanted.cells) columns.emplace_back("cells_json", texts_json(*wanted.cells));
    if (wanted.status) columns.emplace_back("status", trim(*wanted.status));
    return change("attention_rows", id, columns);
}

// `rule`: our own SQL. Read and written in one step.
Result<std::string> Attention::move_task(int64_t id, const char* rule) {
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    // CASE looks at the old status and RETURNING gives the new one, so a single statement does
    // both and no other change can slip in between.
    Statement moved = TRY(database->prepare(fmt::format(
        "UPDATE attention_tasks SET status=CASE status {} END, updated_ms=?1 WHERE id=?2 RETURNING status",
        rule)));
    moved.bind(1, wall_ms()).bind(2, id);
    // No returned row means that no task has this id.
    if (!TRY(moved.next())) return no_such_record();
    std::string status = moved.text(0);
    TRY(moved.next());  // it holds from the last answer on
    return status;
}

Result<std::string> Attention::toggle_task(int64_t id) {
    return move_task(id, "WHEN 'done' THEN 'todo' ELSE 'done'");
}

Result<std::string> Attention::step_task(int64_t id) {
    return move_task(id, "WHEN 'todo' THEN 'in_progress' WHEN 'in_progress' THEN 'done' ELSE 'todo'");
}

Result<void> Attention::remove(Kind kind, int64_t id) {
    // Any kind other than task or page falls through to the rows.
    const char* table = kind == Kind::task   ? "attention_tasks"
                        : kind == Kind::page ? "attention_pages"
                                             : "attention_rows";
    std::lock_guard lock(mutex_);
    Database* database = TRY(open());
    Statement gone = TRY(database->prepare(fmt::format("DELETE FROM {} WHERE id=?1", table)));
    // In SQL, deleting an id that doesn't exist is no error, so a repeated removal isn't reported
    // as a missing record, unlike a change.
    return gone.bind(1, id).run();
}

}  // namespace zelk::background
