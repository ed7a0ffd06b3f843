#pragma once
#include <memory>
#include <vector>

#include "engine/agent/host.h"
#include "engine/cli/ask/result.h"

namespace zelk::cli {

// What each subagent of a run uses, and theirs, in the order in which they began.
class SubagentUsages {
public:
    // Hears of that subagent's turns for as long as somebody has it, also behind this object's end.
    std::shared_ptr<agent::TurnHost> listen(const agent::AgentSession& subagent);
    std::vector<SubagentUsage> all() const;

private:
    struct Shared;
    class Listener;
    const std::shared_ptr<Shared> shared_ = make_shared();
    static std::shared_ptr<Shared> make_shared();
};

}  // namespace zelk::cli
