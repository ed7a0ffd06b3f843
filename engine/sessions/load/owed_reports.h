#pragma once
#include <vector>

#include "engine/sessions/open_session.h"
#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

// The work of subagents that has ended and whose report isn't in the conversation: in the order in which it
// ended.
Result<std::vector<ChildEntry>> owed_reports(const DurableSession& session);

}  // namespace zelk::sessions
