#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/session.h"

namespace zelk::agent {

// What a person changes in a session, for the hooks that may refuse it.
struct GuardedChange {
    enum class Kind { setting, model, model_done } kind{};  // model_done: nobody can refuse it any more
    std::string source, key;                                // of a setting
    std::string old_value, new_value;
};
// Those between two choices, in the order in which they are asked about.
std::vector<GuardedChange> changes_between(const ModelChoice& before, const ModelChoice& after);
GuardedChange mode_change(PermissionMode before, PermissionMode after);

// Whether some hook would have to be asked, as far as that can be told at once.
bool may_be_refused(const AgentSession& session, const std::vector<GuardedChange>& changes);

struct ChangeVerdict {
    std::string refusal;  // a sentence for people; empty: go on
    std::vector<extensions::HookNotice> notices;
};
// Runs the hooks of each change until one refuses. They may take their time; any thread. What they have for
// the model goes out with the next prompt.
ChangeVerdict hear_changes(const AgentSession& session, const std::vector<GuardedChange>& changes,
                           const Cancel& cancel);

}  // namespace zelk::agent
