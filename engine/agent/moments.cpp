#include "engine/agent/moments.h"

namespace zelk::agent {

extensions::HookRunResult tell(const AgentSession&, TurnHost& host, const Moment& moment, const Cancel&) {
    host.hear(moment);
    return {};
}

}  // namespace zelk::agent
