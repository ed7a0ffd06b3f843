#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "background/notes/memories.h"

namespace zelk::app {

enum class MemoryScope : uint8_t { ThisProject, AllProjects, OtherProjects };

bool is_in_scope(const background::MemoryRecord& memory, MemoryScope scope, std::string_view project);

// Those of the scope that hold all words of the query, the last made first.
std::vector<background::MemoryRecord> filter_memories(const std::vector<background::MemoryRecord>& memories,
                                                      MemoryScope scope, std::string_view project,
                                                      std::string_view query);

}  // namespace zelk::app
