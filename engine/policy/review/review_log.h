#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/enum_words.h"
#include "engine/policy/action.h"

// The safety reviews of this process, for reports about faults. In memory only, without secrets.
namespace zelk::policy {

enum class ReviewRisk { none, low, medium, high, critical };
inline constexpr auto kReviewRisks = enum_words<ReviewRisk>({{ReviewRisk::none, "none"},
                                                             {ReviewRisk::low, "low"},
                                                             {ReviewRisk::medium, "medium"},
                                                             {ReviewRisk::high, "high"},
                                                             {ReviewRisk::critical, "critical"}});
struct ReviewAttempt {
    std::string error;
    uint16_t http_status{};  // 0: no answer
    enum class Result {
        answered,
        malformed,
        timed_out,
        transient_failure,
        permanent_failure,
        call_failed,
        cancelled
    } result{};
    uint32_t elapsed_ms{};
};
struct ReviewAttempts {
    std::vector<ReviewAttempt> last;
    unsigned omitted{};  // earlier ones
};
struct ReviewNote {
    int64_t at_ms{};
    uint32_t elapsed_ms{};
    enum class Outcome { clear, caution, unavailable, held, error } outcome{};
    ReviewRisk risk{};
    std::string call_id, tool, action_kind, reason;
    std::string action, rationale;
    ReviewAttempts attempts;
    bool by_subagent{};
    bool reused{};                             // an earlier decision on the same action, which held again
    size_t action_bytes{}, rationale_bytes{};  // before they were cut
};
void note_review(ReviewNote note);

struct ReviewHistory {
    std::vector<ReviewNote> recent,
        held;  // the newest 64, and the newest 32 that weren't clear; oldest first
    uint64_t reviews{}, reused{};
    std::array<uint64_t, 5> outcomes{};  // of `reviews`, by Outcome
    bool recent_is_all{}, held_is_all{};
};
ReviewHistory review_history();

}  // namespace zelk::policy
