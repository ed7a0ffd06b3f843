#pragma once
#include <cstdint>

#include "engine/sessions/open_session.h"

namespace zelk::agent {

// Makes of a tool's whole output what the model reads: at most `limit` bytes of text. What is cut is saved
// whole first, where there is a store, and the model gets the handle to read on; images get theirs too.
void fit_output(ToolResult& result, uint64_t limit, sessions::OpenSession* store);

}  // namespace zelk::agent
