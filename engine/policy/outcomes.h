#pragma once
#include <optional>
#include <string_view>

#include "engine/policy/action.h"

namespace zelk::policy {

// Why the safety reviewer gave no usable decision. Stored by name.
enum class ReviewOutcomeCode : int {
    reviewer_unconfigured,
    override_context_missing,
    override_failed,
    transport_unconfigured,
    invalid_context,
    construction_timed_out,
    construction_failed,
    transport_call_failed,
    transport_transient,
    transport_permanent,
    transport_timed_out,
    turn_review_budget_exhausted,
    provider_context_missing,
    provider_failed,
    completion_text,  // from here to arguments_decision: it answered, but no valid decision
    completion_tool_call_count,
    completion_tool_name,
    completion_argument_integrity,
    arguments_json,
    arguments_shape,
    arguments_decision,
    stored_answers_unread,
    routing_restricted
};
std::string_view review_code_word(ReviewOutcomeCode code);

// An action that may not run, in words.
struct OutcomeWords {
    std::string_view reason;      // as it is stored and told to hooks: user_denied
    std::string_view card;        // for people, beside the call: Denied
    std::string_view message;     // for the model: what happened
    std::string_view suggestion;  // and what to do now
    bool held{};                  // by the safety review; else it was denied
};
OutcomeWords outcome_words(PermissionOutcome outcome, std::string_view tool,
                           std::optional<ReviewOutcomeCode> review = {});

}  // namespace zelk::policy
