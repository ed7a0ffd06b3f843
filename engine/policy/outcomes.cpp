/*
 * Turns the outcome of a permission check into fixed words for storage, people and the model. A
 * table gives each outcome its default words; outcome_words copies that row and then replaces
 * single texts where the reason for a missing review, or the kind of tool, allows a more exact
 * one. Codes of the review have a table of their own, for their stored names. All texts are
 * literals, so the views handed out stay valid for as long as the program runs.
 */
#include "engine/policy/outcomes.h"

#include "base/text/enum_words.h"

namespace zelk::policy {
namespace {

// These words are what gets stored, so changing one cuts the tie to what was saved under it
// before. The enumerators themselves can be renamed without harm as long as the word stays.
constexpr auto kReviewCodes = enum_words<ReviewOutcomeCode>(
    {{ReviewOutcomeCode::reviewer_unconfigured, "reviewer_unconfigured"},
     {ReviewOutcomeCode::override_context_missing, "override_context_missing"},
     {ReviewOutcomeCode::override_failed, "override_failed"},
     {ReviewOutcomeCode::transport_unconfigured, "transport_unconfigured"},
     {ReviewOutcomeCode::invalid_context, "invalid_context"},
     {ReviewOutcomeCode::construction_timed_out, "construction_timed_out"},
     {ReviewOutcomeCode::construction_failed, "construction_failed"},
     {ReviewOutcomeCode::transport_call_failed, "transport_call_failed"},
     {ReviewOutcomeCode::transport_transient, "transport_transient"},
     {ReviewOutcomeCode::transport_permanent, "transport_permanent"},
     {ReviewOutcomeCode::transport_timed_out, "transport_timed_out"},
     {ReviewOutcomeCode::turn_review_budget_exhausted, "turn_review_budget_exhausted"},
     {ReviewOutcomeCode::provider_context_missing, "provider_context_missing"},
     {ReviewOutcomeCode::provider_failed, "provider_failed"},
     {ReviewOutcomeCode::completion_text, "completion_text"},
     {ReviewOutcomeCode::completion_tool_call_count, "completion_tool_call_count"},
     {ReviewOutcomeCode::completion_tool_name, "completion_tool_name"},
     {ReviewOutcomeCode::completion_argument_integrity, "completion_argument_integrity"},
     {ReviewOutcomeCode::arguments_json, "arguments_json"},
     {ReviewOutcomeCode::arguments_shape, "arguments_shape"},
     {ReviewOutcomeCode::arguments_decision, "arguments_decision"},
     {ReviewOutcomeCode::stored_answers_unread, "stored_answers_unread"},
     {ReviewOutcomeCode::routing_restricted, "routing_restricted"}});

// Each row follows the order of the fields in OutcomeWords: reason, card, message, suggestion,
// held. Rows that leave out the last value get false, which means denied; the three review rows
// end in true, which means held.
constexpr auto kWords = enum_table<PermissionOutcome, OutcomeWords>(
    {{PermissionOutcome::user_denied,
      {"user_denied", "Denied", "Permission denied by user",
       "The tool did not run. Do not retry unchanged; explain the denial or use a safer allowed "
       "alternative."}},
     {PermissionOutcome::auto_denied,
      {"auto_denied", "Denied by auto agent", "Blocked by automatic safety policy",
       "The tool did not run. This is a legacy automatic denial; choose a materially different safe action "
       "or explain the blocker."}},
     {PermissionOutcome::review_caution,
      {"review_caution", "Safety caution", "Action held after safety review",
       "The action did not run. Use the review advice to choose a materially different safe action, or "
       "explain why no safe path remains.",
       true}},
     {PermissionOutcome::review_evidence_incomplete,
      {"review_evidence_incomplete", "Review evidence incomplete",
       "Safety review evidence incomplete; action held",
       "The action did not run because safety review could not inspect the complete exact action. Do not "
       "retry unchanged; reduce the action or supporting evidence to fit the review limits, or choose a "
       "materially different fully inspectable action.",
       true}},
     {PermissionOutcome::review_unavailable,
      {"review_unavailable", "Review unavailable", "Safety reviewer unavailable; action held",
       "The action did not run because safety review was unavailable. Wait, then try the same action again.",
       true}},
     {PermissionOutcome::policy_denied,
      {"policy_denied", "Denied", "Tool access was denied by configured policy",
       "The tool did not run. Do not retry unchanged; explain the configured policy blocker or use an "
       "allowed alternative."}},
     {PermissionOutcome::permission_required,
      {"permission_required", "Permission required", "Tool approval is required before this tool can run",
       "The tool did not run. Noninteractive mode cannot show an approval prompt. Rerun interactively to "
       "approve, or configure a narrow permission rule before retrying."}}});

// Changes just the texts that the code makes untrue or too vague. The reason, the card and the
// held mark stay as the table has them, and a code without a branch here, such as
// transport_timed_out, keeps the default message and suggestion.
void explain_missing_review(OutcomeWords& words, ReviewOutcomeCode code) {
    using Code = ReviewOutcomeCode;
    // This compares positions in the enum, so the order of its declaration matters: the seven
    // codes from completion_text to arguments_decision must stay together. A code put between them
    // gets this message too, and one moved out of the range loses it.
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
        // The default advice to wait and try again would not help in a turn whose reviews are used
        // up, so it is replaced. The message about the unavailable reviewer stays.
        words.suggestion =
            "The action did not run because this turn used all of its safety reviews. Continue with a "
            "different safe action or explain the blocker.";
    }
}

}  // namespace

std::string_view review_code_word(ReviewOutcomeCode code) { return kReviewCodes[code]; }

OutcomeWords outcome_words(PermissionOutcome outcome, std::string_view tool,
                           std::optional<ReviewOutcomeCode> review) {
    // A copy, since the table is constant and the changes below are for this one call.
    OutcomeWords words = kWords[outcome];
    const bool web = tool == "web_search";
    // A review code counts for this outcome alone; with another outcome, or without a code, the
    // words of the table stand.
    if (outcome == PermissionOutcome::review_unavailable && review) explain_missing_review(words, *review);
    if (outcome == PermissionOutcome::policy_denied && web)
        words.message = "Network or browser access was denied by configured policy";
    if (outcome == PermissionOutcome::permission_required) {
        // Tools are told apart by their exact names. One that is neither a shell nor web_search,
        // say "read_file", keeps the general message from the table.
        if (tool == "run_command" || tool == "terminal" || tool == "shell")
            words.message = "Shell command approval is required before this tool can run";
        else if (web)
            words.message = "Network or browser approval is required before this tool can run";
    }
    return words;
}

}  // namespace zelk::policy
