#include "base/sync/workers.h"

#include <linux/close_range.h>
#include <sched.h>
#include <unistd.h>

#include <vector>

#include "base/sync/thread.h"

namespace zelk {

unsigned processor_count() {
    cpu_set_t set;
    if (::sched_getaffinity(0, sizeof set, &set) != 0) return 1;
    return static_cast<unsigned>(CPU_COUNT(&set));
}

void run_workers(unsigned count, const std::function<void(unsigned)>& work) {
    std::vector<Thread> threads;
    for (unsigned number = 1; number < count; ++number) {
        auto thread = Thread::start("worker", [&work, number] {
            // Nothing is closed: the copied table never had it, so that locks and pipes
            // of others stay theirs.
            (void)::close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_UNSHARE);
            work(number);
        });
        if (!thread) break;
        threads.push_back(*std::move(thread));
    }
    work(0);
}

}  // namespace zelk
