/*
 * Checks a condition every 2 ms for up to a minute, and once more after the deadline, so that a
 * late success still counts.
 */
#include "tests/until.h"

#include <poll.h>

#include "base/process/identity.h"
#include "base/sync/deadline.h"

namespace zelk::test {

bool until(const std::function<bool()>& condition) {
    const Deadline end = Deadline::in_ms(60'000);
    while (!condition()) {
        if (end.passed()) return condition();
        ::poll(nullptr, 0, 2);
    }
    return true;
}

bool ends(pid_t pid) {
    return until([&] {
        const auto status = process_status(pid);
        return !status || status->dead;
    });
}

}  // namespace zelk::test
