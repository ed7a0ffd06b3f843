/*
 * Spreads numbered calls over threads; the caller waits where `threads` ends, so `f` outlives the
 * threads that refer to it.
 */
#include "base/sync/at_once.h"

#include <vector>

#include "base/sync/thread.h"

namespace zelk {

void at_once(size_t count, const char* name, const std::function<void(size_t)>& f) {
    std::vector<Thread> threads;
    for (size_t i = 0; i < count; ++i) {
        // `i` is copied because the loop moves on. A call made here instead holds up the start of
        // those after it.
        if (auto thread = Thread::start(name, [&f, i] { f(i); }))
            threads.push_back(*std::move(thread));
        else
            f(i);
    }
}

}  // namespace zelk
