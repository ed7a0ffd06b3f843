/*
 * Writes what is remembered of automatic reviews: first a record with totals, then one record for
 * each held review, then one for each recent review. All come from a single copy of the history,
 * so the totals and the records describe the same moment. Both lists go through write_review() and
 * differ only in the type of their records.
 */
#include "base/text/enum_words.h"
#include "engine/agent/diagnostics/happened.h"
#include "engine/agent/diagnostics/report_line.h"
#include "engine/conversation/tool_facts.h"
#include "engine/policy/review/review_log.h"

namespace zelk::agent {
namespace {

using policy::ReviewAttempt;
using policy::ReviewNote;

// Words for the report by enum value; the totals use them as keys and each review as its outcome,
// so both agree.
constexpr auto kOutcomes = enum_words<ReviewNote::Outcome>({{ReviewNote::Outcome::clear, "clear"},
                                                            {ReviewNote::Outcome::caution, "caution"},
                                                            {ReviewNote::Outcome::unavailable, "unavailable"},
                                                            {ReviewNote::Outcome::held, "held"},
                                                            {ReviewNote::Outcome::error, "error"}});
constexpr auto kResults =
    enum_words<ReviewAttempt::Result>({{ReviewAttempt::Result::answered, "answered"},
                                       {ReviewAttempt::Result::malformed, "malformed"},
                                       {ReviewAttempt::Result::timed_out, "timed_out"},
                                       {ReviewAttempt::Result::transient_failure, "transient_failure"},
                                       {ReviewAttempt::Result::permanent_failure, "permanent_failure"},
                                       {ReviewAttempt::Result::call_failed, "call_failed"},
                                       {ReviewAttempt::Result::cancelled, "cancelled"}});

// The members that say little are left out: no risk, an empty reason, zero omitted attempts.
void write_review(std::string& report, std::string_view type, const ReviewNote& review) {
    ReportLine line(report, type);
    line.time("at", review.at_ms).plain("outcome", kOutcomes[review.outcome]);
    if (review.risk != policy::ReviewRisk::none) line.plain("risk", policy::kReviewRisks[review.risk]);
    line.some("reason", review.reason).plain("tool", shown_tool_name(review.tool));
    line.plain("origin", review.by_subagent ? "subagent" : "root").count("reused", review.reused);
    // A reused answer took no time of its own, so the time is written only for a fresh one.
    if (!review.reused) line.count("elapsed_ms", review.elapsed_ms);
    // The writer is used directly here because the attempts nest objects in an array. Each begin
    // needs its end before the line takes further members.
    if (!review.attempts.last.empty()) {
        line.out.key("attempts").begin_array();
        for (const ReviewAttempt& attempt : review.attempts.last) {
            line.out.begin_object().member("result", kResults[attempt.result]);
            line.out.member("elapsed_ms", attempt.elapsed_ms);
            if (!attempt.error.empty()) line.out.member("error", attempt.error);
            if (attempt.http_status) line.out.member("http_status", attempt.http_status);
            line.out.end_object();
        }
        line.out.end_array();
    }
    line.unless_zero("attempts_omitted", review.attempts.omitted).plain("call_id", review.call_id);
    line.some("action_kind", review.action_kind);
    // Only the start of a long action or rationale is kept; start() adds the full size and how
    // much is lacking.
    line.start("action", review.action, review.action_bytes);
    line.start("rationale", review.rationale, review.rationale_bytes);
}

}  // namespace

void write_reviews(std::string& report) {
    const policy::ReviewHistory history = policy::review_history();
    {
        // The block ends this record before the loops below open others: two open lines would mix
        // their text in the same report.
        ReportLine line(report, "auto_reviews");
        line.count("reviews", history.reviews).count("reused", history.reused);
        line.out.key("outcomes").begin_object();
        // The position in outcomes is the enum's value, so a new outcome needs its place there and
        // its word in kOutcomes.
        for (size_t i = 0; i < history.outcomes.size(); ++i)
            line.out.member(kOutcomes[static_cast<ReviewNote::Outcome>(i)], history.outcomes[i]);
        line.out.end_object();
        // The retained number is the length of the list; the flag beside it tells whether that
        // list is all there was.
        line.count("held_retained", history.held.size()).count("held_complete", history.held_is_all);
        line.count("recent_retained", history.recent.size()).count("recent_complete", history.recent_is_all);
    }
    for (const ReviewNote& review : history.held) write_review(report, "held_auto_review", review);
    for (const ReviewNote& review : history.recent) write_review(report, "auto_review", review);
}

}  // namespace zelk::agent
