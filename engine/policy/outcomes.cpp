#include "engine/policy/outcomes.h"

namespace zelk::policy {
namespace {

constexpr std::string_view kReviewCodes[] = {"reviewer_unconfigured",    "override_context_missing",
                                             "override_failed",          "transport_unconfigured",
                                             "invalid_context",          "construction_timed_out",
                                             "construction_failed",      "transport_call_failed",
                                             "transport_transient",      "transport_permanent",
                                             "transport_timed_out",      "turn_review_budget_exhausted",
                                             "provider_context_missing", "provider_failed",
                                             "completion_text",          "completion_tool_call_count",
                                             "completion_tool_name",     "completion_argument_integrity",
                                             "arguments_json",           "arguments_shape",
                                             "arguments_decision",       "stored_answers_unread",
                                             "routing_restricted"};

constexpr OutcomeWords kWords[] = {
    {"user_denied", "Denied", "Permission denied by user",
     "The tool did not run. Do not retry unchanged; explain the denial or use a safer allowed alternative."},
    {"auto_denied", "Denied by auto agent", "Blocked by automatic safety policy",
     "The tool did not run. This is a legacy automatic denial; choose a materially different safe action or "
     "explain the blocker."},
    {"review_caution", "Safety caution", "Action held after safety review",
     "The action did not run. Use the review advice to choose a materially different safe action, or explain "
     "why no safe path remains.",
     true},
    {"review_evidence_incomplete", "Review evidence incomplete",
     "Safety review evidence incomplete; action held",
     "The action did not run because safety review could not inspect the complete exact action. Do not retry "
     "unchanged; reduce the action or supporting evidence to fit the review limits, or choose a materially "
     "different fully inspectable action.",
     true},
    {"review_unavailable", "Review unavailable", "Safety reviewer unavailable; action held",
     "The action did not run because safety review was unavailable. Wait, then try the same action again.",
     true},
    {"policy_denied", "Denied", "Tool access was denied by configured policy",
     "The tool did not run. Do not retry unchanged; explain the configured policy blocker or use an allowed "
     "alternative."},
    {"permission_required", "Permission required", "Tool approval is required before this tool can run",
     "The tool did not run. Noninteractive mode cannot show an approval prompt. Rerun interactively to "
     "approve, or configure a narrow permission rule before retrying."},
};

void explain_missing_review(OutcomeWords& words, ReviewOutcomeCode code) {
    using Code = ReviewOutcomeCode;
    if (code >= Code::completion_text && code <= Code::arguments_decision) {
        words.message = "Safety reviewer returned an invalid response; action held";
        words.suggestion =
            "The action did not run because the reviewer did not return a valid decision. Wait, then try the "
            "same action again.";
    } else if (code == Code::stored_answers_unread) {
        words.message = "Held: the review could not read the user's full answers to the earlier question.";
        words.suggestion =
            "The action did not run because the review could not read all of the user's answers to the "
            "earlier question. Ask again with fewer or shorter questions, or continue with a different safe "
            "action.";
    } else if (code == Code::turn_review_budget_exhausted) {
        words.suggestion =
            "The action did not run because this turn used all of its safety reviews. Continue with a "
            "different safe action or explain the blocker.";
    }
}

}  // namespace

std::string_view review_code_word(ReviewOutcomeCode code) { return kReviewCodes[static_cast<int>(code)]; }

OutcomeWords outcome_words(PermissionOutcome outcome, std::string_view tool,
                           std::optional<ReviewOutcomeCode> review) {
    OutcomeWords words = kWords[static_cast<int>(outcome)];
    const bool web = tool == "web_search";
    if (outcome == PermissionOutcome::review_unavailable && review) explain_missing_review(words, *review);
    if (outcome == PermissionOutcome::policy_denied && web)
        words.message = "Network or browser access was denied by configured policy";
    if (outcome == PermissionOutcome::permission_required) {
        if (tool == "run_command" || tool == "terminal" || tool == "shell")
            words.message = "Shell command approval is required before this tool can run";
        else if (web)
            words.message = "Network or browser approval is required before this tool can run";
    }
    return words;
}

}  // namespace zelk::policy
