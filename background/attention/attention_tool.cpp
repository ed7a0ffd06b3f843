/*
 * Answers one JSON request of an agent's tool by calling Attention and writing JSON back.
 * run_attention_action finds the function for the action's name in kActions; that function reads
 * its arguments through small helpers, calls the store, and adds its members to an answer object
 * that is already open. A step that fails hands its error up through TRY, and what was written
 * until then is dropped in favour of a refusal. Nothing is kept here between calls; all that lasts
 * is in Attention.
 */
#include "background/attention/attention_tool.h"

#include <algorithm>

#include "base/error_words.h"
#include "base/json/members.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk::background {
namespace {

using Wrote = Result<void>;  // the answer's members stand, or nothing of it counts

// Nothing when the member is missing or isn't a text, which the update actions pass on as "leave
// it as it is". An empty text is still a text, and so a change.
std::optional<std::string> text_of(json::Value input, std::string_view key) {
    const auto text = input[key].string();
    return text ? std::optional<std::string>(*text) : std::nullopt;
}

// "content" counts only when "content_md" holds no text at all; an empty "content_md" still wins.
std::optional<std::string> content_of(json::Value input) {
    auto content = text_of(input, "content_md");
    return content ? content : text_of(input, "content");
}

// Models write ids as numbers or as texts.
std::optional<int64_t> id_of(json::Value value) {
    // A text takes the place of whatever integer() gave, so " +12 " is trimmed, loses its plus and
    // is read as 12.
    std::optional<int64_t> id = value.integer();
    if (auto text = value.string()) {
        std::string_view digits = trim(*text);
        if (digits.starts_with('+')) digits.remove_prefix(1);
        id = read_number<int64_t>(digits);
    }
    // Zero and negative numbers count as no id, just like something unreadable.
    return id && *id > 0 ? id : std::nullopt;
}

// `what` ends the sentence of the error: "task id" gives "Missing or invalid task id".
Result<int64_t> required_id(json::Value input, std::string_view key, std::string_view what) {
    if (auto id = id_of(input[key])) return *id;
    return fail("InvalidId", "Missing or invalid " + std::string(what));
}

// Without an array there is nothing to change, whereas [] is a list of no cells and empties the
// row. Cells that aren't texts are kept as their JSON, so 1 becomes "1" and null becomes "null".
std::optional<std::vector<std::string>> cells_of(json::Value input) {
    if (!input["cells"].is(json::Kind::array)) return std::nullopt;
    std::vector<std::string> cells;
    for (json::Value cell : input["cells"].items())
        cells.push_back(cell.string() ? std::string(cell.text()) : json::compact(cell));
    return cells;
}

// Writes one whole object, so the writer must stand where a value may come: after a key, or inside
// an array.
void write_task(json::Writer& out, const AttentionTask& task) {
    out.begin_object().member("id", task.id).member("title", task.title).member("status", task.status);
    out.member("priority", task.priority);
    write_or_null(out, "page_id", task.page_id);
    out.member("due_date", task.due_date).member("tags", task.tags).member("notes", task.notes);
    out.member("created_by", task.created_by).member("updated_ms", task.updated_ms).end_object();
}

void write_page(json::Writer& out, const AttentionPage& page) {
    out.begin_object().member("id", page.id).member("title", page.title).member("icon", page.icon);
    write_or_null(out, "parent_id", page.parent_id);
    out.member("content_md", page.content_md).member("pinned", page.pinned);
    out.member("updated_ms", page.updated_ms).end_object();
}

// The rows are the caller's to fetch; create_table passes none, as a new table has none yet.
void write_table(json::Writer& out, const AttentionTable& table, const std::vector<AttentionRow>& rows) {
    out.begin_object().member("id", table.id).member("name", table.name);
    write_texts(out, "columns", table.columns);
    out.member("view_mode", table.view_mode).key("rows").begin_array();
    for (const AttentionRow& row : rows) {
        out.begin_object().member("id", row.id).member("db_id", row.table_id);
        write_texts(out, "cells", row.cells);
        out.member("status", row.status).member("updated_ms", row.updated_ms).end_object();
    }
    out.end_array().end_object();
}

// Asks the store once for the tables and once more for the rows of each. If one of these fails,
// the array is left open, which does no harm only because run_attention_action throws the
// unfinished answer away.
Wrote write_tables(json::Writer& out, Attention& attention) {
    out.key("dbs").begin_array();
    const std::vector<AttentionTable> tables = TRY(attention.tables());
    for (const AttentionTable& table : tables) {
        const std::vector<AttentionRow> rows = TRY(attention.rows(table.id));
        write_table(out, table, rows);
    }
    out.end_array();
    return {};
}

void write_pages(json::Writer& out, const std::vector<AttentionPage>& pages) {
    out.key("pages").begin_array();
    for (const AttentionPage& page : pages) write_page(out, page);
    out.end_array();
}

// An empty status lets every task match. The status is compared before `most` is touched, so tasks
// of another status use up none of it.
void write_tasks(json::Writer& out, const std::vector<AttentionTask>& tasks, size_t most,
                 std::string_view status = {}) {
    out.key("tasks").begin_array();
    for (const AttentionTask& task : tasks)
        if ((status.empty() || task.status == status) && most-- > 0) write_task(out, task);
    out.end_array();
}

// Counts first, then the lists. The counts come from the same lists that are written below, so the
// numbers and the entries describe the same reading of the store.
Wrote summary(Attention& attention, json::Value, json::Writer& out) {
    constexpr size_t kShownTasks = 20;
    const auto tasks = TRY(attention.tasks());
    const auto pages = TRY(attention.pages());
    const auto tables = TRY(attention.tables());
    const auto done = std::ranges::count(tasks, "done", &AttentionTask::status);
    out.member("tasks_total", tasks.size()).member("tasks_done", done);
    // Open means not done, so tasks in progress are included. The size is made signed first
    // because count() gives a signed number.
    out.member("tasks_open", static_cast<int64_t>(tasks.size()) - done);
    out.member("pages_count", pages.size()).member("dbs_count", tables.size());
    write_tasks(out, tasks, kShownTasks);
    // By name only: a model asks for what it wants to read.
    out.key("pages").begin_array();
    for (const AttentionPage& page : pages)
        out.begin_object()
            .member("id", page.id)
            .member("title", page.title)
            .member("pinned", page.pinned)
            .end_object();
    out.end_array().key("dbs").begin_array();
    for (const AttentionTable& table : tables)
        out.begin_object()
            .member("id", table.id)
            .member("name", table.name)
            .member("view_mode", table.view_mode)
            .end_object();
    out.end_array();
    return {};
}

Wrote list_tasks(Attention& attention, json::Value input, json::Writer& out) {
    // A missing or blank status means all tasks; otherwise it is normalized first, so that
    // "Completed" finds those stored as done.
    const std::string wanted(trim(input["status"].text()));
    const auto tasks = TRY(attention.tasks());
    // Passing the list's own size as `most` sets no limit. The normalized status is a temporary
    // that lives until the call returns, which is as long as the view of it is used; a view kept
    // in a local would dangle.
    write_tasks(out, tasks, tasks.size(), wanted.empty() ? "" : normalize_task_status(wanted));
    return {};
}

// Missing texts go to the store as empty ones, and judging them is left to it. An unreadable
// page_id gives a task without a page, not an error. The status stays empty because a new task
// always starts as one to do.
Wrote add_task(Attention& attention, json::Value input, json::Writer& out) {
    const AttentionTask task =
        TRY(attention.add_task({.title = text_of(input, "title").value_or(""),
                                .status = {},
                                .priority = text_of(input, "priority").value_or(""),
                                .page_id = id_of(input["page_id"]),
                                .due_date = text_of(input, "due_date").value_or(""),
                                .tags = text_of(input, "tags").value_or(""),
                                .notes = text_of(input, "notes").value_or(""),
                                .created_by = text_of(input, "created_by").value_or("agent")}));
    // Writes the task that the store returned, not the one asked for, so that the model sees the
    // id and the values as they were kept.
    write_task(out.key("task"), task);
    return {};
}

// Only members that hold a text are changed. A task can't be moved to another page this way:
// TaskChange has no page_id, so one given here is ignored.
Wrote update_task(Attention& attention, json::Value input, json::Writer& out) {
    const int64_t id = TRY(required_id(input, "id", "task id"));
    TRY(attention.change_task(id, {.title = text_of(input, "title"),
                                   .status = text_of(input, "status"),
                                   .priority = text_of(input, "priority"),
                                   .due_date = text_of(input, "due_date"),
                                   .tags = text_of(input, "tags"),
                                   .notes = text_of(input, "notes")}));
    out.member("id", id);
    return {};
}

Wrote toggle_task(Attention& attention, json::Value input, json::Writer& out) {
    const int64_t id = TRY(required_id(input, "id", "task id"));
    const std::string status = TRY(attention.toggle_task(id));
    out.member("id", id).member("status", status);
    return {};
}

// The kind is a template argument so that each instance is a plain function with the signature
// that Action::run needs. Removing something that isn't there succeeds as well.
template <Attention::Kind kKind>
Wrote remove(Attention& attention, json::Value input, json::Writer& out) {
    // The last branch takes every kind that isn't a task or a page; a new kind would be called
    // "row id" until it gets a branch of its own.
    constexpr std::string_view kWhat = kKind == Attention::Kind::task   ? "task id"
                                       : kKind == Attention::Kind::page ? "page id"
                                                                        : "row id";
    const int64_t id = TRY(required_id(input, "id", kWhat));
    TRY(attention.remove(kKind, id));
    out.member("id", id);
    return {};
}

// Gives the full text of each page, where summary gives only ids, titles and pins.
Wrote list_pages(Attention& attention, json::Value, json::Writer& out) {
    const auto pages = TRY(attention.pages());
    write_pages(out, pages);
    return {};
}

// An unreadable parent_id gives a page without a parent, not an error.
Wrote create_page(Attention& attention, json::Value input, json::Writer& out) {
    const AttentionPage page = TRY(attention.add_page({.title = text_of(input, "title").value_or(""),
                                                       .icon = text_of(input, "icon").value_or(""),
                                                       .parent_id = id_of(input["parent_id"]),
                                                       .content_md = content_of(input).value_or("")}));
    write_page(out.key("page"), page);
    return {};
}

// Changes the page outright, without comparing what the agent had read. A person's writing goes
// through save_written_page instead, which keeps both texts when they differ.
Wrote update_page(Attention& attention, json::Value input, json::Writer& out) {
    const int64_t id = TRY(required_id(input, "id", "page id"));
    TRY(attention.change_page(id, {.title = text_of(input, "title"),
                                   .content_md = content_of(input),
                                   .pinned = input["pinned"].boolean()}));
    out.member("id", id);
    return {};
}

Wrote list_tables(Attention& attention, json::Value, json::Writer& out) {
    return write_tables(out, attention);
}

Wrote create_table(Attention& attention, json::Value input, json::Writer& out) {
    AttentionTable table{.name = text_of(input, "name").value_or(""),
                         .columns = {},
                         .view_mode = text_of(input, "view_mode").value_or("")};
    // Names are trimmed, and those that are blank or not texts are dropped, so later ones move up:
    // ["  Name ",3,"","Owner"] becomes Name and Owner.
    for (json::Value column : input["columns"].items())
        if (const std::string_view name = trim(column.text()); !name.empty())
            table.columns.emplace_back(name);
    // The stored table replaces the one given away here, bringing its id and the view mode that
    // was really kept.
    table = TRY(attention.add_table(std::move(table)));
    write_table(out.key("db"), table, {});
    return {};
}

Wrote add_row(Attention& attention, json::Value input, json::Writer& out) {
    const int64_t table = TRY(required_id(input, "db_id", "db_id"));
    const AttentionRow row =
        TRY(attention.add_row({.table_id = table,
                               .cells = cells_of(input).value_or(std::vector<std::string>()),
                               .status = text_of(input, "status").value_or("")}));
    // Written by hand rather than by write_table, as this answer has no updated_ms.
    out.key("row").begin_object().member("id", row.id).member("db_id", row.table_id);
    write_texts(out, "cells", row.cells);
    out.member("status", row.status).end_object();
    return {};
}

Wrote update_row(Attention& attention, json::Value input, json::Writer& out) {
    const int64_t id = TRY(required_id(input, "id", "row id"));
    TRY(attention.change_row(id, {.cells = cells_of(input), .status = text_of(input, "status")}));
    out.member("id", id);
    return {};
}

struct Action {
    std::string_view name;
    Wrote (*run)(Attention&, json::Value input, json::Writer& out);
};
// A new action needs a function of this signature and an entry here. Names must be in lower case,
// since the name asked for is lowered before it is compared.
constexpr Action kActions[] = {{"summary", summary},
                               {"list_tasks", list_tasks},
                               {"add_task", add_task},
                               {"update_task", update_task},
                               {"toggle_task", toggle_task},
                               {"delete_task", remove<Attention::Kind::task>},
                               {"list_pages", list_pages},
                               {"create_page", create_page},
                               {"update_page", update_page},
                               {"delete_page", remove<Attention::Kind::page>},
                               {"list_dbs", list_tables},
                               {"create_db", create_table},
                               {"add_row", add_row},
                               {"update_row", update_row},
                               {"delete_row", remove<Attention::Kind::row>}};

}  // namespace

std::string run_attention_action(Attention& attention, json::Value input) {
    // Only a missing action, or one that isn't a text, means summary; an empty text is looked up
    // as it is and refused. " Drop " is looked up, and named in the error, as "drop".
    const std::string name = lower_ascii(trim(input["action"].string().value_or("summary")));
    const auto action = std::ranges::find(kActions, name, &Action::name);
    std::string answer;
    json::Writer out(answer);
    // "ok" is written before the action has run, so a failure can't be added to this object and
    // needs a new one.
    out.begin_object().member("ok", true);
    const Wrote wrote = action == std::end(kActions)
                            ? fail("UnknownAction", "Unknown attention action: " + name)
                            : action->run(attention, input, out);
    if (wrote) {
        out.end_object();
        return answer;
    }
    // Starts from an empty text, because `answer` already says true and may hold arrays that were
    // never closed.
    const Error& error = wrote.error();
    std::string refusal;
    json::Writer(refusal)
        .begin_object()
        .member("ok", false)
        .member("error", error_notice(error))
        .end_object();
    return refusal;
}

}  // namespace zelk::background
