#include "engine/tui/app/agent_work.h"

#include <poll.h>

#include "base/trace/trace.h"

namespace zelk::tui {

Result<void> AgentWork::end() {
    constexpr int64_t kPatienceMs = 5000;
    Deadline patience = Deadline::in_ms(kPatienceMs);
    Result<void> closed;
    worker.cancel();
    while (worker.running()) {
        pollfd wait{worker.event_fd(), POLLIN, 0};
        ::poll(&wait, 1, patience.poll_ms());
        (void)worker.take_events();
        if (!patience.passed() || !worker.running()) continue;
        trace("tui", "an agent doesn't end: drop");
        patience = {};
        if (session.store) closed = session.store->close();
    }
    return session.store ? session.store->close() : closed;
}

}  // namespace zelk::tui
