#pragma once
#include <string>

#include "engine/conversation/turn.h"

namespace zelk::agent {

// What a saved subagent had answered of a piece of work when its process ended; complete: it had finished.
struct LastWords {
    std::string text;
    bool complete{};
};
LastWords last_words(const std::string& child_id, const std::string& work_id);

// The end of its conversation, for who shows it; `begin`: where that begins in its log.
History last_turns(const std::string& child_id, uint64_t& begin);

}  // namespace zelk::agent
