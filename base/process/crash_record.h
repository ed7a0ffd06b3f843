#pragma once

namespace zelk {

// From here on, an exception that nobody caught leaves a record in the folder `crashes` of the state folder,
// which the window offers to its user, before the process ends as it would without it. `first` runs before
// all else: what is said then must be readable.
void record_crashes(void (*first)() = nullptr);

}  // namespace zelk
