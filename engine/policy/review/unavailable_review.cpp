/*
 * Words the message for the person who must decide when no review came back. The helper picks a
 * reason by outcome code, and the public function puts a fixed opening before it and a request to
 * decide after it. Only the refused and unanswered cases quote details of the last attempt.
 */
#include "engine/policy/review/unavailable_review.h"

#include <fmt/format.h>

#include "base/text/utf8.h"

namespace zelk::policy {
namespace {

std::string reason(ReviewOutcomeCode code, const ReviewAttempts& attempts) {
    using enum ReviewOutcomeCode;
    std::string detail(review_code_word(code));
    if (!attempts.last.empty()) {
        const ReviewAttempt& last = attempts.last.back();
        if (last.http_status != 0)
            detail = fmt::format("HTTP {}", last.http_status);
        else if (!last.error.empty())
            detail = utf8_prefix(last.error, 48);
    }
    switch (code) {
        case reviewer_unconfigured:
        case transport_unconfigured: return ": no reviewer is set up.";
        case turn_review_budget_exhausted: return ": this turn used all of its reviews.";
        case stored_answers_unread: return ": the reviewer could not read all of your earlier answers.";
        case routing_restricted:
            return ": provider_strict keeps Sorvane requests with the providers in provider_order, and the "
                   "typesafeai/jev review cannot be limited to them.";
        case transport_call_failed:
        case transport_permanent: return fmt::format(": the reviewer refused the request ({}).", detail);
        case transport_transient:
        case transport_timed_out: {
            // Attempts dropped from the list still count: 3 kept and 2 omitted make 5 tries. An
            // empty list counts as one.
            size_t tries = attempts.last.empty() ? 1 : attempts.last.size() + attempts.omitted;
            return fmt::format(": no answer after {} tries ({}).", tries, detail);
        }
        default: break;
    }
    // Compares the order of the enumerators, so a code declared between these two gets this
    // wording unless the switch has returned already.
    if (code >= completion_text && code <= arguments_decision)
        return ": the reviewer did not return a valid decision.";
    return fmt::format(" ({}).", review_code_word(code));
}

}  // namespace

std::string unavailable_review_message(ReviewOutcomeCode code, const ReviewAttempts& attempts) {
    return "Safety review unavailable" + reason(code, attempts) + " Allow or reject this action yourself.";
}

}  // namespace zelk::policy
