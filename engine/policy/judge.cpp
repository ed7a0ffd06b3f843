#include "engine/policy/action.h"

namespace zelk::policy {

Result<Verdict> judge(const Action& action, const Permissions&, PermissionMode mode, const ReviewContext&,
                      const Cancel&) {
    Verdict verdict;
    if (mode == PermissionMode::full_access || action.read_only) verdict.decision = Verdict::Decision::run;
    return verdict;
}

Verdict settle(const Action&, const ApprovalAnswer& answer, Permissions&) {
    using Choice = ApprovalAnswer::Choice;
    Verdict verdict;
    const bool yes = answer.choice == Choice::once || answer.choice == Choice::always;
    verdict.decision = yes ? Verdict::Decision::run : Verdict::Decision::refuse;
    if (answer.choice == Choice::permission_required)
        verdict.outcome = PermissionOutcome::permission_required;
    if (answer.choice == Choice::policy_denied) verdict.outcome = PermissionOutcome::policy_denied;
    return verdict;
}

}  // namespace zelk::policy
