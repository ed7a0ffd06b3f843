#pragma once
#include <string>

#include "engine/policy/outcomes.h"
#include "engine/policy/review/review_log.h"

namespace zelk::policy {

// For the person who must decide instead: why there is no review.
std::string unavailable_review_message(ReviewOutcomeCode code, const ReviewAttempts& attempts = {});

}  // namespace zelk::policy
