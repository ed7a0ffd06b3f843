#pragma once
#include "engine/agent/session.h"

namespace zelk::agent {

// While an agent rests, its conversation need not be in memory: what a turn needs of it is on disk. Where it
// isn't whole there, it stays.
void put_history_aside(AgentSession& session);
Result<void> take_up_history(AgentSession& session);  // before anything looks at it

}  // namespace zelk::agent
