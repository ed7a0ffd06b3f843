#pragma once
#include <string>
#include <string_view>

#include "engine/agent/compaction/state.h"

namespace zelk::agent {

// The earlier part of a conversation as the model reads it after a compaction.
std::string compacted_conversation(const CompactionState& state);

// The same for a summary as it is stored, whatever its form. One that can't be read says so.
std::string summary_for_model(std::string_view summary);

}  // namespace zelk::agent
