#pragma once
#include "engine/policy/action.h"

namespace zelk::policy {

inline constexpr unsigned kReviewsOfTurn = 64;

// Asks the session's reviewer about exactly this action: it runs, it is held, or a person decides because
// there is no valid answer in time. Any thread, many at once.
Result<Verdict> review(const Action& action, const Hearing& hearing, const Cancel& cancel,
                       int64_t limit_ms = 30000);

// A held action that came again, and is held by the same verdict.
void note_held_again(const Action& action, const Verdict& verdict, bool by_subagent);

}  // namespace zelk::policy
