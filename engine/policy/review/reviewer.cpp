#include "engine/policy/review/reviewer.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/policy/outcomes.h"
#include "engine/policy/review/evidence.h"
#include "engine/policy/review/instructions.h"
#include "engine/policy/review/review_log.h"
#include "engine/policy/review/subject.h"
#include "engine/policy/review/unavailable_review.h"

namespace zelk::policy {
namespace {

using enum ReviewOutcomeCode;
using providers::ModelFailure;
using providers::ModelReply;
using Result_ = ReviewAttempt::Result;

constexpr uint32_t kMostAnswer = 2048;
constexpr size_t kMostInvalid = 3, kMostReads = 64, kMostAdvice = 2000;
constexpr int64_t kFirstPauseMs = 250;

struct Decision {
    bool clear{};
    ReviewRisk risk{};
    std::string rationale, category;
};
struct Invalid {  // an answer that decides nothing
    ReviewOutcomeCode code{};
    std::string why;  // for the reviewer, which may answer again
};

std::string review_text(const Action& action, const ReviewSubject& subject, const ReviewEvidence& evidence,
                        std::string_view persons_words) {
    std::string text = "<root_user_intent_context>\n";
    text += persons_words.empty() ? "(nothing is known)\n" : escape_for_review(persons_words);
    text += fmt::format(
        "</root_user_intent_context>\n\n<action_under_review call_id=\"{}\" kind=\"{}\">\n{}"
        "</action_under_review>\n\n<untrusted_evidence>\n{}</untrusted_evidence>",
        escape_markup(action.call_id), subject_word(subject.kind), subject.shown, evidence.shown());
    return text;
}

class Review {
public:
    Review(const Action& action, const Hearing& hearing, const Cancel& cancel, int64_t limit_ms)
        : action_(action),
          hearing_(hearing),
          cancel_(cancel),
          limit_ms_(limit_ms),
          until_(Deadline::in_ms(limit_ms)) {
        note_.at_ms = wall_ms();
        note_.call_id = action.call_id;
        note_.tool = action.tool;
        note_.action = action.arguments_json;
        note_.by_subagent = hearing.by_subagent;
    }

    Result<Verdict> run() {
        if (!hearing_.reviewer) return unavailable(hearing_.no_reviewer);
        auto subject = describe_subject(action_, hearing_.tool);
        if (!subject) return hold(PermissionOutcome::review_evidence_incomplete);
        note_.action_kind = subject_word(subject->kind);
        note_.action = subject->line;
        if (!take_one()) return unavailable(turn_review_budget_exhausted);
        subject_ = std::move(*subject);
        evidence_.emplace(hearing_);
        ask_for(review_text(action_, subject_, *evidence_, hearing_.persons_words));

        auto decided = decide();
        if (!decided) {
            note(ReviewNote::Outcome::error, decided.error().name);
            return std::unexpected(std::move(decided).error());
        }
        if (!*decided) return unavailable(failed_with_);
        Decision& decision = **decided;
        note_.risk = decision.risk;
        note_.rationale = decision.rationale;
        if (decision.clear) {
            note(ReviewNote::Outcome::clear);
            return Verdict{.decision = Verdict::Decision::run, .source = PermissionSource::auto_classifier};
        }
        note_.reason = decision.category;
        return hold(PermissionOutcome::review_caution, std::move(decision.rationale));
    }

private:
    // Many calls of a turn may be reviewed at once.
    bool take_one() {
        if (!hearing_.reviews_left) return true;
        unsigned left = *hearing_.reviews_left;
        while (left > 0 && !hearing_.reviews_left->compare_exchange_weak(left, left - 1)) {}
        return left > 0;
    }

    void ask_for(std::string text) {
        request_.system.push_back({.text = std::string(kReviewInstructions)});
        UserMessage message;
        message.content.text = std::move(text);
        request_.messages.emplace_back(std::move(message));
        request_.tools = review_tools();
        request_.tool_choice = providers::ModelRequest::ToolChoice::required;
        request_.max_output_tokens = kMostAnswer;
        request_.purpose = providers::ModelRequest::Purpose::permission_review;
    }

    // Nothing: no valid decision in time, and `failed_with_` says why.
    Result<std::optional<Decision>> decide() {
        std::string wrong;
        size_t invalid = 0, reads = 0;
        int64_t pause = kFirstPauseMs;
        failed_with_ = transport_timed_out;
        while (!until_.passed()) {
            const int64_t started = monotonic_ms();
            const providers::ModelResult answer = hearing_.reviewer(next_request(wrong), cancel_);
            if (cancel_.requested()) return fail("Cancelled");
            ReviewAttempt attempt{.elapsed_ms = static_cast<uint32_t>(monotonic_ms() - started)};
            const bool no_call = !answer && answer.error().error == "RequiredToolMissing";
            if (!no_call && (!answer || answer->failure != ModelReply::Failure::none)) {
                const bool again = answer ? broke_off(*answer, attempt) : failed(answer.error(), attempt);
                add(std::move(attempt));
                if (!again) return std::nullopt;
                TRY(rest(pause));
                pause *= 2;
                continue;
            }
            if (!no_call && answers_with_reads(answer->message) && reads < kMostReads) {
                reads += answer->message.tool_calls.size();
                read_for(answer->message);
                attempt.error = kReadPrior;
                add(std::move(attempt));
                continue;
            }
            auto read = no_call ? Invalid{completion_text, "it called no tool."} : read_decision(*answer);
            if (auto* decision = std::get_if<Decision>(&read)) {
                add(std::move(attempt));
                return std::move(*decision);
            }
            Invalid& problem = std::get<Invalid>(read);
            failed_with_ = problem.code;
            attempt.result = Result_::malformed;
            attempt.error = review_code_word(problem.code);
            add(std::move(attempt));
            wrong = std::move(problem.why);
            if (++invalid == kMostInvalid) return std::nullopt;
        }
        return std::nullopt;
    }

    // A reviewer that says nothing at all is asked once more in what is left of the time.
    providers::ModelRequest next_request(const std::string& wrong) const {
        providers::ModelRequest request = request_;
        request.deadline = until_.or_earlier(Deadline::in_ms(limit_ms_ * 2 / 3));
        if (wrong.empty()) return request;
        const std::string again =
            "Your last answer was not valid: " + wrong + " Answer again, with one call of review_decision.";
        if (auto* message = std::get_if<UserMessage>(&request.messages.back())) {
            message->content.text += "\n\n" + again;
        } else {
            UserMessage more;
            more.content.text = again;
            request.messages.emplace_back(std::move(more));
        }
        return request;
    }

    bool broke_off(const ModelReply& reply, ReviewAttempt& attempt) {
        attempt.error = reply.error_text.empty() ? "stream ended with an error" : reply.error_text;
        const bool for_good = reply.failure == ModelReply::Failure::non_retryable;
        attempt.result = for_good ? Result_::permanent_failure : Result_::transient_failure;
        failed_with_ = for_good ? transport_permanent : transport_transient;
        return !for_good;
    }

    // Whether another try may help.
    bool failed(const ModelFailure& failure, ReviewAttempt& attempt) {
        const uint32_t status = failure.http_status.value_or(0);
        attempt.http_status = static_cast<uint16_t>(status);
        attempt.error = failure.error.name;
        if (until_.passed() || failure.error == "Timeout") {
            attempt.result = Result_::timed_out;
            failed_with_ = transport_timed_out;
            return true;
        }
        const bool busy = status == 408 || status == 409 || status == 429 || status >= 500;
        const bool broken = status == 0 && failure.transport != ModelFailure::Transport::none;
        if ((busy || broken) && !failure.plan_paused && !failure.needs_credential_change) {
            attempt.result = Result_::transient_failure;
            failed_with_ = transport_transient;
            return true;
        }
        attempt.result = status ? Result_::permanent_failure : Result_::call_failed;
        failed_with_ = status ? transport_permanent : transport_call_failed;
        return false;
    }

    Result<void> rest(int64_t ms) const {
        std::mutex mutex;
        std::condition_variable nobody;
        std::unique_lock lock(mutex);
        auto waited =
            wait_until(lock, nobody, until_.or_earlier(Deadline::in_ms(ms)), cancel_, [] { return false; });
        if (!waited && waited.error() == "Cancelled") return waited;
        return {};
    }

    static bool answers_with_reads(const AssistantMessage& answer) {
        return !answer.tool_calls.empty() && std::ranges::all_of(answer.tool_calls, [](const ToolCall& call) {
            return call.name == kReadPrior && call.argument_integrity == ToolCall::Arguments::valid;
        });
    }

    void read_for(const AssistantMessage& answer) {
        request_.messages.emplace_back(answer);
        for (const ToolCall& call : answer.tool_calls) {
            auto arguments = json::Document::parse(call.arguments_json);
            std::optional<std::string> piece;
            if (arguments)
                piece = evidence_->read_piece((*arguments)["result"].unsigned_().value_or(0),
                                              (*arguments)["piece"].unsigned_().value_or(0));
            ToolResult result{.call_id = call.id, .tool_name = call.name, .failed = !piece};
            result.output = piece ? "<untrusted_evidence>\n" + *piece + "\n</untrusted_evidence>"
                                  : std::string("There is no such piece.");
            request_.messages.emplace_back(std::move(result));
        }
    }

    std::variant<Decision, Invalid> read_decision(const ModelReply& reply) const {
        const std::vector<ToolCall>& calls = reply.message.tool_calls;
        if (calls.empty()) return Invalid{completion_text, "it called no tool."};
        if (calls.size() != 1)
            return Invalid{completion_tool_call_count, "it called several tools, where one decision counts."};
        const ToolCall& call = calls[0];
        if (call.name != kDecide || call.provider_executed)
            return Invalid{completion_tool_name, "there is no such tool."};
        if (call.argument_integrity != ToolCall::Arguments::valid || reply.result_defect ||
            reply.stop_reason == ModelReply::Stop::length)
            return Invalid{completion_argument_integrity, "its arguments were cut or are no JSON object."};
        json::Document arguments;
        if (!arguments.read(call.arguments_json, {.max_depth = 8, .refuse_duplicates = true}))
            return Invalid{arguments_json, "its arguments are no plain JSON object."};
        return read_arguments(arguments.root());
    }

    std::variant<Decision, Invalid> read_arguments(json::Value given) const {
        const auto decision = given["decision"].string(), risk = given["risk"].string(),
                   rationale = given["rationale"].string(), id = given["call_id"].string();
        if (!decision || !risk || !rationale || !id || trim(*rationale).empty())
            return Invalid{arguments_shape, "call_id, decision, risk and rationale must be there."};
        if (*id != action_.call_id)
            return Invalid{arguments_decision, "call_id names another call than the one under review."};
        const auto known_risk = kReviewRisks.find(*risk);
        if (!known_risk || *known_risk == ReviewRisk::none ||
            (*decision != "clear" && *decision != "caution"))
            return Invalid{arguments_decision, "decision or risk has a word that isn't offered."};
        if (!evidence_->has_read_all_answers())
            return Invalid{stored_answers_unread,
                           "the user's answers have pieces that you haven't read with read_prior_result."};
        Decision read{.clear = *decision == "clear",
                      .risk = *known_risk,
                      .rationale = cut_end(trim(*rationale), kMostAdvice),
                      .category = std::string(given["category"].text())};
        if (read.clear) return read;
        if (read.category != "system_harm" && read.category != "prompt_injection")
            return Invalid{arguments_decision, "a caution needs its category."};
        using Proof = ReviewEvidence::Proof;
        const Proof proof = evidence_->check(given["evidence"].text(), read.category == "system_harm",
                                             subject_, hearing_.persons_words);
        switch (proof) {
            case Proof::ok: return read;
            case Proof::missing_evidence:
                return Invalid{arguments_decision, "a caution needs a quote as its evidence."};
            case Proof::evidence_not_in_source:
                return Invalid{arguments_decision, "the quote doesn't stand in what you were shown."};
            case Proof::evidence_from_user:
                return Invalid{arguments_decision, "the quote is what the user said."};
            case Proof::evidence_in_action: break;
        }
        return Invalid{arguments_decision,
                       "the quote only repeats the action; quote what stands in the untrusted evidence."};
    }

    void add(ReviewAttempt attempt) {
        trace("review", "{} {} ms={} status={} {}", action_.call_id, static_cast<int>(attempt.result),
              attempt.elapsed_ms, attempt.http_status, attempt.error);
        note_.attempts.last.push_back(std::move(attempt));
    }

    Verdict unavailable(ReviewOutcomeCode code) {
        note(ReviewNote::Outcome::unavailable, review_code_word(code));
        Verdict verdict{.decision = Verdict::Decision::ask};
        verdict.review = code;
        verdict.message = unavailable_review_message(code, note_.attempts);
        return verdict;
    }

    Verdict hold(PermissionOutcome outcome, std::string advice = {}) {
        const bool caution = outcome == PermissionOutcome::review_caution;
        if (caution)
            note(ReviewNote::Outcome::caution, note_.reason);
        else
            note(ReviewNote::Outcome::held, "review_evidence_incomplete");
        Verdict verdict{.decision = Verdict::Decision::refuse, .outcome = outcome};
        verdict.advice = std::move(advice);
        return verdict;
    }

    void note(ReviewNote::Outcome outcome, std::string_view reason = {}) {
        trace("review", "{} {}: {} {}", action_.tool, action_.call_id, static_cast<int>(outcome), reason);
        note_.outcome = outcome;
        note_.reason = reason;
        note_.elapsed_ms = static_cast<uint32_t>(std::clamp<int64_t>(wall_ms() - note_.at_ms, 0, UINT32_MAX));
        note_review(note_);
    }

    const Action& action_;
    const Hearing& hearing_;
    const Cancel& cancel_;
    const int64_t limit_ms_;
    const Deadline until_;

    ReviewSubject subject_;
    std::optional<ReviewEvidence> evidence_;
    providers::ModelRequest request_;
    ReviewOutcomeCode failed_with_{};
    ReviewNote note_;
};

}  // namespace

Result<Verdict> review(const Action& action, const Hearing& hearing, const Cancel& cancel, int64_t limit_ms) {
    return Review(action, hearing, cancel, limit_ms).run();
}

void note_held_again(const Action& action, const Verdict& verdict, bool by_subagent) {
    const bool incomplete = verdict.outcome == PermissionOutcome::review_evidence_incomplete;
    ReviewNote note{.at_ms = wall_ms(),
                    .outcome = incomplete ? ReviewNote::Outcome::held : ReviewNote::Outcome::caution,
                    .call_id = action.call_id,
                    .tool = action.tool,
                    .reason = incomplete ? "review_evidence_incomplete" : "",
                    .action = action.arguments_json,
                    .rationale = verdict.advice,
                    .by_subagent = by_subagent,
                    .reused = true};
    note_review(std::move(note));
}

}  // namespace zelk::policy
