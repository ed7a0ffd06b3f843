#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/policy/action.h"

namespace zelk::policy {

// What a person is asked about. The request's notes and label are words of ours; commands, paths and prompts
// in it are a model's: whoever shows them escapes them.
ApprovalRequest approval_request(Action action, const Verdict& verdict);

// An action in a line that names it, and for monitors how long they go on; asked_parts.h has all of it.
// `title`: of the call, for what isn't a command.
struct ApprovalPreview {
    std::string header, description;
};
ApprovalPreview approval_preview(const Action& action, std::string_view title);

// What "always" allows from now on in this session. For a change in the workspace: the files in it. None for
// what a person must see each time.
std::vector<Grant> grants_for_session(const Action& action);
// A sentence for whoever shows "always" in words of its own, where it allows more than was asked for.
std::string session_scope(const Action& action);

}  // namespace zelk::policy
