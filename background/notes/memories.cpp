#include "background/notes/memories.h"

#include "background/notes/secret_text.h"
#include "background/store/project_folder.h"
#include "base/files/file.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/line_diff.h"

namespace zelk::background {
namespace {

Result<std::string_view> checked(std::string_view content) {
    content = trim_white_space(content);
    if (content.empty()) return fail("EmptyMemory", "Memory content cannot be empty."_t);
    if (looks_like_secret(content))
        return fail("SecretMemory", "Refused to store sensitive secret, API key, or token in memory."_t);
    return content;
}

void bind_text(Statement& statement, int place, std::optional<std::string_view> text) {
    text ? statement.bind(place, *text) : statement.bind_null(place);
}

}  // namespace

Result<std::vector<MemoryRecord>> load_memories(Database& database) {
    Statement rows = TRY(database.prepare(
        "SELECT id, scope, project_path, category, content, tags, enabled, created_ms, updated_ms FROM "
        "memories ORDER BY updated_ms DESC, id DESC"));
    std::vector<MemoryRecord> memories;
    while (TRY(rows.next()))
        memories.push_back({rows.integer(0), rows.text(1), rows.text(2), rows.text(3), rows.text(4),
                            rows.text(5), rows.integer(6) != 0, rows.integer(7), rows.integer(8)});
    return memories;
}

Result<MemoryRecord> add_memory(Database& database, const NewMemory& memory) {
    const std::string_view content = TRY(checked(memory.content));
    const std::string_view category = trim_white_space(memory.category);
    const int64_t now = wall_ms();
    MemoryRecord made{.scope = "global",
                      .project_path = {},
                      .category = std::string(category.empty() ? "note" : category),
                      .content = std::string(content),
                      .tags = std::string(trim_white_space(memory.tags)),
                      .created_ms = now,
                      .updated_ms = now};
    Transaction alone = TRY(Transaction::begin(database));  // nobody else adds the same one meanwhile
    if (equal_ignoring_case(memory.scope, "project"))
        made.project_path = memory_project(database, memory.folder);
    if (!made.project_path.empty()) made.scope = "project";
    const std::vector<MemoryRecord> others = TRY(load_memories(database));
    for (const MemoryRecord& other : others)
        if (other.scope == made.scope && other.category == made.category &&
            (made.project_path.empty() || memory_matches_project(other, made.project_path)) &&
            equal_ignoring_case(trim_white_space(other.content), content))
            return other;
    Statement row = TRY(database.prepare(
        "INSERT INTO memories(scope, project_path, category, content, tags, enabled, created_ms, updated_ms) "
        "VALUES(?1, ?2, ?3, ?4, ?5, 1, ?6, ?7) RETURNING id"));
    row.bind(1, made.scope).bind(2, made.project_path).bind(3, made.category).bind(4, made.content);
    row.bind(5, made.tags).bind(6, now).bind(7, now);
    TRY(row.next());
    made.id = row.integer(0);
    TRY(row.next());
    TRY(alone.commit());
    return made;
}

Result<void> update_memory(Database& database, int64_t id, std::string_view content,
                           std::optional<std::string_view> category, std::optional<std::string_view> tags) {
    const std::string_view kept = TRY(checked(content));
    Statement row = TRY(database.prepare(
        "UPDATE memories SET content=?1, category=COALESCE(?2, category), tags=COALESCE(?3, tags), "
        "updated_ms=?4 WHERE id=?5"));
    row.bind(1, kept).bind(4, wall_ms()).bind(5, id);
    bind_text(row, 2, category);
    bind_text(row, 3, tags);
    return row.run();
}

Result<void> set_memory_enabled(Database& database, int64_t id, bool enabled) {
    Statement row = TRY(database.prepare("UPDATE memories SET enabled=?1, updated_ms=?2 WHERE id=?3"));
    return row.bind(1, int64_t{enabled}).bind(2, wall_ms()).bind(3, id).run();
}

Result<void> delete_memory(Database& database, int64_t id) {
    Statement row = TRY(database.prepare("DELETE FROM memories WHERE id=?1"));
    return row.bind(1, id).run();
}

Result<void> restore_deleted_memory(Database& database, const MemoryRecord& memory) {
    Statement row = TRY(database.prepare(
        "INSERT OR REPLACE INTO memories(id, scope, project_path, category, content, tags, enabled, "
        "created_ms, updated_ms) VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)"));
    row.bind(1, memory.id).bind(2, memory.scope).bind(3, memory.project_path).bind(4, memory.category);
    row.bind(5, memory.content).bind(6, memory.tags).bind(7, int64_t{memory.enabled});
    return row.bind(8, memory.created_ms).bind(9, memory.updated_ms).run();
}

bool take_over_old_memories(Database& database, const std::string& state_folder) {
    const std::string text = read_file(state_folder + "/memory.md", 1 << 20).value_or("");
    for (const std::string_view line : split_lines(text)) {
        std::string_view content = trim(line);
        if (content.starts_with('#')) continue;  // a heading
        if (content.starts_with("- ") || content.starts_with("* ")) content.remove_prefix(2);
        if (content.empty()) continue;
        const auto added = add_memory(
            database, {.scope = "global", .folder = "", .category = "", .content = content, .tags = ""});
        if (!added && !(added.error() == "SecretMemory")) return false;
    }
    return true;
}

void count_memory_edit(Database& database) {
    auto count = database.prepare(
        "INSERT INTO prefs(key, value) VALUES(?1, '1') ON CONFLICT(key) DO UPDATE SET value=value+1");
    if (count) (void)count->bind(1, kMemoryEdits).run();
}

std::string memory_project(Database& database, std::string_view folder) {
    auto worktrees = database.prepare("SELECT value FROM prefs WHERE key='worktrees'");
    const bool any = worktrees && worktrees->next().value_or(false);
    return project_of_folder(any ? worktrees->text(0) : "", folder);
}

bool memory_matches_project(const MemoryRecord& memory, std::string_view project) {
    return memory.scope == "project" && !project.empty() &&
           project_key(memory.project_path) == project_key(project);
}

bool is_visible_from(const MemoryRecord& memory, std::string_view project) {
    return memory.scope == "global" || memory_matches_project(memory, project);
}

}  // namespace zelk::background
