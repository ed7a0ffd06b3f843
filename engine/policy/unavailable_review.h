#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "engine/policy/outcomes.h"

namespace zelk::policy {

// What the reviewer was asked, and what came of it.
struct ReviewAttempts {
    struct Attempt {
        std::string error;
        uint16_t http_status{};  // 0: no answer
    };
    std::vector<Attempt> last;
    unsigned omitted{};  // earlier ones
};

// For the person who must decide instead: why there is no review.
std::string unavailable_review_message(ReviewOutcomeCode code, const ReviewAttempts& attempts = {});

}  // namespace zelk::policy
