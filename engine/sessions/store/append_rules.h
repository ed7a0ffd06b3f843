#pragma once
#include <vector>

#include "engine/sessions/log/state.h"

namespace zelk::sessions {

// What a live session may append. Each record is looked at alone first: InvalidArgument, or TooLarge.
Result<void> check_records(std::vector<Record>& records);

// Then the batch as it would follow the state: turns start, take items and end once, and so do children.
// Fills in the turns; InvalidTransition when the batch doesn't fit.
Result<void> fit_records(std::vector<Record>& records, const SessionState& state);

// Whether somebody relies on this record from now on, so that it must survive a power failure.
bool needs_sync(const Record& record);

// Whether the lists show something else after it.
bool changes_index(const Record& record);

}  // namespace zelk::sessions
