#pragma once
#include <string>
#include <string_view>

#include "engine/agent/compaction/state.h"

namespace zelk::agent {

// The earlier part of a conversation as the model reads it after a compaction. What models, tools and people
// wrote can't end it, nor speak as zelk.
std::string compacted_conversation(const CompactionState& state);

// The same for a summary as it is stored, whatever its form. One that can't be read says so.
std::string summary_for_model(std::string_view summary);

// The entries that a text says it replaces: "replaces R1, R2 and F3."
Texts replaced_ids(std::string_view text);
// Those that go for this one. A rule goes only for another one in the person's own words.
Texts replaced_entries(const NotesEntry& entry);

}  // namespace zelk::agent
