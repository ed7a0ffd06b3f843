#pragma once
#include <utility>
#include <vector>

#include "base/crypto/hash.h"
#include "engine/policy/action.h"

namespace zelk::agent {

// What a turn remembers of its calls, so that a model that repeats itself is told so, and a person isn't
// asked the same thing twice.
class CallMemory {
public:
    // How often exactly this call has failed since things were last changed, this time included.
    unsigned count_failure(const ToolCall& call);
    void forget_failures() { failures_.clear(); }  // something is otherwise now: the same call may work

    // The refusal of the same action earlier in the turn, null when there was none that still counts: in auto
    // mode every one does, else only what a person said about a change of a file.
    const policy::Verdict* refusal(const policy::Action& action, PermissionMode mode) const;
    void remember_refusal(const policy::Action& action, const policy::Verdict& verdict);

private:
    std::vector<std::pair<Digest, unsigned>> failures_;
    std::vector<std::pair<Digest, policy::Verdict>> refusals_;
};

}  // namespace zelk::agent
