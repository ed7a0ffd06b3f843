#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "background/notes/memories.h"
#include "background/store/app_store.h"

namespace zelk::background {

// Those that matter most for work in a project, the best first: by the words of the question, where there is
// one, then the project's own before global ones. All together they stay small.
std::vector<MemoryRecord> select_relevant_memories(const std::vector<MemoryRecord>& memories,
                                                   std::string_view project, std::string_view query,
                                                   size_t limit);
inline constexpr size_t kMemoriesOfATask = 24;

// What each task in the folder begins with, as a part of what the agent is always told. Empty where memory is
// switched off.
std::string memory_prompt(const AppStore& store, std::string_view folder);

}  // namespace zelk::background
