#pragma once
#include <string>

#include "engine/conversation/choices.h"
#include "engine/conversation/turn.h"

namespace zelk::agent {

// What a saved subagent had answered of a piece of work when its process ended; complete: it had finished.
struct LastWords {
    std::string text;
    bool complete{};
};
LastWords last_words(const std::string& child_id, const std::string& work_id);

// What who shows a saved subagent needs of it.
struct SavedChild {
    History last_turns;
    uint64_t begin{};  // where they begin in its log
    ModelChoice model;
};
SavedChild read_saved(const std::string& child_id);

}  // namespace zelk::agent
