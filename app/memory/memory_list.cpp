/*
 * Picks, searches and orders the memories to show for one scope, without keeping any state.
 */
#include "app/memory/memory_list.h"

#include <algorithm>
#include <tuple>

#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk::app {

using background::MemoryRecord;

bool is_in_scope(const MemoryRecord& memory, MemoryScope scope, std::string_view project) {
    if (scope == MemoryScope::AllProjects) return memory.scope == "global";
    // The comparison turns the match round for OtherProjects: a memory that doesn't match gives
    // false == false and so belongs there.
    return memory.scope == "project" &&
           background::memory_matches_project(memory, project) == (scope == MemoryScope::ThisProject);
}

std::vector<MemoryRecord> filter_memories(const std::vector<MemoryRecord>& memories, MemoryScope scope,
                                          std::string_view project, std::string_view query) {
    // terms point into wanted, which must outlive them. Without terms all_of holds, so an empty
    // query keeps the whole scope.
    const std::string wanted = collapse_white_space(lower_letters(query));
    const std::vector<std::string_view> terms =
        wanted.empty() ? std::vector<std::string_view>() : split(wanted, ' ');
    std::vector<MemoryRecord> found;
    for (const MemoryRecord& memory : memories) {
        if (!is_in_scope(memory, scope, project)) continue;
        const std::string words =
            terms.empty() ? "" : lower_letters(memory.content + " " + memory.category + " " + memory.tags);
        if (std::ranges::all_of(terms, [&](std::string_view term) { return words.contains(term); }))
            found.push_back(memory);
    }
    std::ranges::stable_sort(found, [](const MemoryRecord& a, const MemoryRecord& b) {
        // Operands are swapped for newest first; of two made in the same millisecond the higher id
        // leads.
        return std::tie(b.created_ms, b.id) < std::tie(a.created_ms, a.id);
    });
    return found;
}

}  // namespace zelk::app
