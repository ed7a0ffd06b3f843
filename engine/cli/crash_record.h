#pragma once

namespace zelk::cli {

// From here on, an exception that nobody caught leaves a record in the folder `crashes` of the state folder,
// which the window offers to its user, before the process ends as it would without it.
void record_crashes();

}  // namespace zelk::cli
