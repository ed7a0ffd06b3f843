#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

struct ForkChild {  // a child's session that comes along
    std::string id, work_id;
    ChildOutcome outcome{};
    std::optional<std::string> spawn_json, finish_json;
};
struct ForkRequest {
    std::string source;            // the session, in use or not
    std::optional<uint64_t> turn;  // the last one kept; 0: none; not set: all that ended
    std::string workspace;
    SessionHost host{};
    std::vector<ForkChild> children;
};

// A new session with the other's log up to the end of a turn, its blobs and copies of its children. A blob
// that is missing or damaged is so in the new one as well, and whoever opens it hears of that. NotFound,
// Corrupt, InvalidForkPoint.
Result<std::unique_ptr<DurableSession>> fork_session(std::shared_ptr<SessionStore> store,
                                                     const ForkRequest& request);

// Where the session stood after that turn, before the next one began.
Result<LogSummary> preview_fork(SessionStore& store, std::string_view source, std::optional<uint64_t> turn);

}  // namespace zelk::sessions
