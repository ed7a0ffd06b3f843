#include "background/notes/memory_tool.h"

#include <fmt/format.h>

#include <algorithm>

#include "background/notes/relevant_memories.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

constexpr size_t kMostListed = 40, kMostFound = 25, kUsuallyFound = 8;

struct Call {
    Database& database;
    json::Value arguments;
    std::string_view folder;

    std::string_view text(std::string_view name, std::string_view otherwise = {}) const {
        return arguments[name].string().value_or(otherwise);
    }
};

std::string indented(const std::string& json) {
    auto document = json::Document::parse(json);
    return document ? json::pretty(document->root()) : json;
}

Result<std::string> list(const Call& call) {
    const std::string_view scope = call.text("scope");
    const std::string project = memory_project(call.database, call.folder);
    const std::vector<MemoryRecord> memories = TRY(load_memories(call.database));
    size_t count = 0;
    std::string rows, answer;
    json::Writer out(rows);
    out.begin_array();
    for (const MemoryRecord& memory : memories) {
        if (count == kMostListed) break;
        if (scope != "all" &&
            ((!scope.empty() && memory.scope != scope) || !is_visible_from(memory, project)))
            continue;
        ++count;
        out.begin_object().member("id", memory.id).member("scope", memory.scope);
        out.member("project_path", memory.project_path).member("category", memory.category);
        out.member("content", memory.content).member("tags", memory.tags);
        out.member("enabled", memory.enabled).end_object();
    }
    out.end_array();
    json::Writer(answer).begin_object().member("count", count).key("memories").raw(rows).end_object();
    return indented(answer);
}

Result<std::string> search(const Call& call) {
    const std::string_view query = call.text("query");
    const auto asked = call.arguments["limit"].unsigned_();
    const size_t limit = asked ? std::clamp<uint64_t>(*asked, 1, kMostFound) : kUsuallyFound;
    const std::vector<MemoryRecord> memories = TRY(load_memories(call.database));
    std::string answer;
    json::Writer out(answer);
    out.begin_object().member("query", query).key("matches").begin_array();
    const std::string project = memory_project(call.database, call.folder);
    const std::vector<MemoryRecord> found = select_relevant_memories(memories, project, query, limit);
    for (const MemoryRecord& memory : found) {
        out.begin_object().member("id", memory.id).member("scope", memory.scope);
        out.member("category", memory.category).member("content", memory.content);
        out.member("tags", memory.tags).end_object();
    }
    out.end_array().end_object();
    return indented(answer);
}

Result<std::string> add(const Call& call) {
    const MemoryRecord added = TRY(add_memory(call.database, {.scope = call.text("scope", "project"),
                                                              .folder = call.folder,
                                                              .category = call.text("category", "note"),
                                                              .content = call.text("content"),
                                                              .tags = call.text("tags")}));
    return fmt::format("Saved memory #{} ({}): {}", added.id, added.scope, added.content);
}

// What another project keeps can't be changed from here.
Result<int64_t> resolve_memory_id(const Call& call) {
    const auto id = call.arguments["id"].integer();
    if (!id) return fail("MissingMemoryId", "Missing memory id");
    const std::string project = memory_project(call.database, call.folder);
    const std::vector<MemoryRecord> memories = TRY(load_memories(call.database));
    for (const MemoryRecord& memory : memories)
        if (memory.id == *id && is_visible_from(memory, project)) return *id;
    return fail("NoMemory", fmt::format("No memory #{} in this project.", *id));
}

Result<std::string> update(const Call& call) {
    const int64_t id = TRY(resolve_memory_id(call));
    TRY(update_memory(call.database, id, call.text("content"), call.arguments["category"].string(),
                      call.arguments["tags"].string()));
    return fmt::format("Updated memory #{}.", id);
}

Result<std::string> toggle(const Call& call) {
    const int64_t id = TRY(resolve_memory_id(call));
    const bool enabled = call.arguments["enabled"].boolean().value_or(true);
    TRY(set_memory_enabled(call.database, id, enabled));
    return fmt::format("Memory #{} {}.", id, enabled ? "enabled" : "disabled");
}

Result<std::string> remove(const Call& call) {
    const int64_t id = TRY(resolve_memory_id(call));
    TRY(delete_memory(call.database, id));
    return fmt::format("Deleted memory #{}.", id);
}

}  // namespace

Result<std::string> run_memory_tool(Database& database, json::Value arguments, std::string_view folder) {
    const Call call{database, arguments, folder};
    const std::string_view action = call.text("action", "list");
    constexpr std::pair<std::string_view, Result<std::string> (*)(const Call&)> kActions[] = {
        {"list", list},     {"search", search}, {"add", add},
        {"update", update}, {"toggle", toggle}, {"delete", remove}};
    for (const auto& [name, act] : kActions)
        if (name == action) return act(call);
    return fail("UnknownAction", "Unknown memory_manage action: " + std::string(action));
}

}  // namespace zelk::background
