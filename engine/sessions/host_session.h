#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "engine/sessions/open_session.h"
#include "engine/sessions/records/turn_events.h"

namespace zelk::sessions {

// A program that keeps the record of a session itself, in place of a log.
class RecordKeeper {
public:
    virtual ~RecordKeeper() = default;
    // A batch of events, as records/turn_events.h has them. After an error it counts as never sent: the same
    // events come again with the next call. Batches come one at a time, in order.
    virtual Result<void> take(std::string_view batch) = 0;
    // Until the program has confirmed the event of that number, and so all before it.
    virtual Result<void> wait_confirmed(uint64_t seq, Deadline until, const Cancel& cancel) = 0;
};

struct HostedSession {
    std::string id, workspace;  // no id: a new one
    History history;            // what the program has of it already
    EventCursor cursor;         // behind the last event that it has
    // Whether the program must know of a call to this tool before it runs.
    std::function<bool(std::string_view tool)> must_know;
};

// A session whose changes go to `keeper`, each as it happens. It writes no file: what needs one is
// SessionPersistenceUnavailable.
std::unique_ptr<OpenSession> open_hosted_session(std::shared_ptr<RecordKeeper> keeper, HostedSession session);

}  // namespace zelk::sessions
