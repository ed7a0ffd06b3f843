#pragma once
#include <functional>

namespace zelk {

// How many threads of this process can run at once.
unsigned processor_count();

// Runs the work in so many threads, the calling one among them as number 0, and waits for all. When threads
// can't be started, fewer do it: the work takes its next piece from a shared place until nothing is left.
//
// What the others open is theirs alone, and of what is open already they see only the three standard streams:
// threads that share a table of descriptors wait for each other at every open and close.
void run_workers(unsigned count, const std::function<void(unsigned number)>& work);

}  // namespace zelk
