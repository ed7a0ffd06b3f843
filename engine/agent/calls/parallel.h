#pragma once
#include <cstddef>
#include <functional>

namespace zelk::agent {

// Does pieces of work beside each other, on at most `threads` threads of their own; where none can be had,
// one after another here. `finished` runs on the calling thread, for each piece as it ends. Returns when all
// are done. `work` must not throw.
void side_by_side(size_t pieces, size_t threads, const std::function<void(size_t)>& work,
                  const std::function<void(size_t)>& finished);

}  // namespace zelk::agent
