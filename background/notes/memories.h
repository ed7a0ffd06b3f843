#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/store/database.h"

// What people and the agent keep for later tasks: everywhere, or in one project.
namespace zelk::background {

struct MemoryRecord {
    int64_t id{};
    std::string scope;         // "global" or "project"
    std::string project_path;  // the project's folder; empty for a global one
    std::string category, content, tags;
    bool enabled = true;
    int64_t created_ms{}, updated_ms{};  // since 1970

    bool operator==(const MemoryRecord&) const = default;
};

// All of them, also those that are switched off: the last changed first.
Result<std::vector<MemoryRecord>> load_memories(Database& database);

// A new one, or the one that says the same in that place. Any scope but "project" is global, and so is a
// project's without a folder. EmptyMemory and SecretMemory say why not in a sentence for people, as the
// database's own errors do.
struct NewMemory {
    std::string_view scope, folder, category, content, tags;
};
Result<MemoryRecord> add_memory(Database& database, const NewMemory& memory);
Result<void> update_memory(Database& database, int64_t id, std::string_view content,
                           std::optional<std::string_view> category = {},
                           std::optional<std::string_view> tags = {});

// An id that names none changes nothing.
Result<void> set_memory_enabled(Database& database, int64_t id, bool enabled);
Result<void> delete_memory(Database& database, int64_t id);
Result<void> restore_deleted_memory(Database& database, const MemoryRecord& memory);

// Takes the notes of the first versions over, a line each in the state folder's `memory.md`. False: not all
// of them could be kept, and another try adds none twice.
bool take_over_old_memories(Database& database, const std::string& state_folder);

// Counts what people change, so that other windows can tell it from what agents keep.
void count_memory_edit(Database& database);
inline constexpr std::string_view kMemoryEdits = "memory_edits";  // the preference with the count

// The folder of the project that work there belongs to; empty: none.
std::string memory_project(Database& database, std::string_view folder);
bool memory_matches_project(const MemoryRecord& memory, std::string_view project);
bool is_visible_from(const MemoryRecord& memory, std::string_view project);  // that one's, or global

}  // namespace zelk::background
