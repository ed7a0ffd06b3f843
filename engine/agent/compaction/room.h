#pragma once
#include <cstdint>

#include "engine/agent/compaction/state.h"

namespace zelk::agent {

// Makes what a compaction keeps fit into so many tokens, so that the work goes on in the rest of the window.
// The longest texts lose their middles first, then lines on single calls give way to ranges. Where that isn't
// enough, status, open questions, facts, decisions and turns go, the oldest first; rules stay to the last.
// Whether anything went that can't be seen to have gone.
bool fit_into(CompactionState& state, uint64_t tokens);

}  // namespace zelk::agent
