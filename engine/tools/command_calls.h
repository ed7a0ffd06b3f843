#pragma once
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "engine/policy/access.h"

namespace zelk::tools {

// Leave for what an agent's commands ask this process to do, as a script that calls a server's tool does.
// They may run on between turns, when nobody can be asked: what the agent's Access leaves open then waits for
// the next turn. Any thread.
class CommandCalls {
public:
    using Judge = std::function<Result<policy::Verdict>(const policy::Action&, const Cancel&)>;
    explicit CommandCalls(std::shared_ptr<const policy::Access> access) : access_(std::move(access)) {}

    // Never ask: what to do with the call. Cancelled.
    Result<policy::Verdict> judge(const policy::Action& action, const Cancel& cancel);

    // For who runs the turns.
    void begin_turn(Judge judge);  // who can ask
    void end_turn();               // withdraws its questions, and waits until they have left it

private:
    const std::shared_ptr<const policy::Access> access_;
    std::mutex mutex_;
    std::condition_variable changed_;
    Judge judge_;  // none: between turns
    Cancel over_;  // the turn
    unsigned asking_ = 0;
};

}  // namespace zelk::tools
