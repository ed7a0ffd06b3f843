/*
 * Turns the events of a streamed interaction into live stream events and one final reply. event()
 * checks the phase and passes step and completion events to their handlers: start_step() opens
 * numbered steps, delta() appends to them, stop_step() closes them and completed() records the
 * status. Texts, calls and thoughts gather in the decoder's fields, and a step finds its call or
 * thought by position. reply() returns the refusal kept by fail_with() or lets finished() check
 * the calls and assemble the message, with the thoughts serialised for the next request.
 */
#include "engine/providers/wire/gemini_decoder.h"

#include <algorithm>
#include <limits>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/number.h"
#include "engine/providers/errors.h"
#include "engine/providers/wire/conversation.h"

namespace zelk::providers::wire {
namespace {

using Kind = StreamEvent::Kind;
using Stop = ModelReply::Stop;

constexpr StreamWords kInteractionWords{
    .malformed = "MalformedInteractionsEvent", .invalid = "InvalidEvent", .incomplete = "IncompleteStream"};
// The 1024th step is still accepted and the next one fails; a function name may have up to 128
// bytes.
constexpr size_t kMaxSteps = 1024, kMaxFunctionName = 128;

// `id` is the one claimed from ids_ and used in our stream events; `provider_id` is what the
// provider sent, left empty when that was too long. Streamed arguments replace those of the start
// event and are not joined to them: a start with {"a":1} followed by deltas that spell {"a":2}
// gives {"a":2}.
struct FunctionCall {
    std::string id, provider_id, name, start_arguments, streamed;
    const std::string& arguments() const { return streamed.empty() ? start_arguments : streamed; }
};
struct Thought {
    std::string summary, signature;
};
// A step's position in steps_ is its index in the stream, so steps of kind `other` are recorded
// too; leaving them out would shift the numbers of all that follow. `at` has a meaning only for
// thoughts and calls.
struct Step {
    enum class Kind { output, thought, call, other } kind{};
    size_t at{};  // in the thoughts or the calls
    bool open = true;
};

// Maps the provider's error code to our class by exact match. Several codes share a class, and a
// code not in the table, or an empty one, becomes provider_error.
ProviderErrorClass class_of_code(std::string_view code) {
    using enum ProviderErrorClass;
    struct Row {
        std::string_view code;
        ProviderErrorClass error_class;
    };
    static constexpr Row kRows[] = {{"invalid_request", invalid_request},
                                    {"invalid_argument", invalid_request},
                                    {"unauthorized", unauthorized},
                                    {"unauthenticated", unauthorized},
                                    {"forbidden", forbidden},
                                    {"permission_denied", forbidden},
                                    {"request_too_large", request_too_large},
                                    {"payload_too_large", request_too_large},
                                    {"too_many_requests", rate_limited},
                                    {"resource_exhausted", rate_limited},
                                    {"rate_limit_exceeded", rate_limited},
                                    {"internal", server_error},
                                    {"server_error", server_error},
                                    {"internal_error", server_error},
                                    {"bad_gateway", bad_gateway},
                                    {"overloaded", unavailable},
                                    {"unavailable", unavailable},
                                    {"service_unavailable", unavailable},
                                    {"gateway_timeout", gateway_timeout},
                                    {"deadline_exceeded", gateway_timeout}};
    const Row* row = std::ranges::find(kRows, code, &Row::code);
    return row == std::end(kRows) ? provider_error : row->error_class;
}

// A count may come as a number or as its digits.
std::optional<uint64_t> count_of(json::Value value) {
    return value.is(json::Kind::string) ? read_number<uint64_t>(value.text()) : value.unsigned_();
}

class GeminiDecoder final : public Decoder {
public:
    explicit GeminiDecoder(const StreamCall& call) : Decoder(call, kPlainLimits, kInteractionWords) {}

private:
    enum class Phase { fresh, created, completed };

    // An error is accepted in any phase, and the creation event only once and first. Unknown types
    // are skipped before the phase is looked at, so they do no harm even ahead of the creation; a
    // known step or completion event outside the created phase is invalid.
    Result<void> event(json::Value event) override {
        auto type = event["event_type"].string();
        if (!type) return invalid();
        if (*type == "error") {
            fail_with(class_of_code(event["error"]["code"].text()), event);
            return {};
        }
        if (*type == "interaction.created") {
            if (phase_ != Phase::fresh) return invalid();
            phase_ = Phase::created;
            return identify(event["interaction"]);
        }
        using Handler = Result<void> (GeminiDecoder::*)(json::Value);
        const Handler handler = *type == "step.start"              ? &GeminiDecoder::start_step
                                : *type == "step.delta"            ? &GeminiDecoder::delta
                                : *type == "step.stop"             ? &GeminiDecoder::stop_step
                                : *type == "interaction.completed" ? &GeminiDecoder::completed
                                                                   : nullptr;
        if (!handler) return {};
        return phase_ == Phase::created ? (this->*handler)(event) : invalid();
    }

    // Keeps the provider's failure in refusal_, which reply() looks at before anything else. The
    // handlers return success after calling this, so the failure is told as the provider's own and
    // not as a broken stream.
    void fail_with(ProviderErrorClass error_class, json::Value event) {
        refusal_ = ModelFailure{.error = {"ProviderError"},
                                .error_class = error_class,
                                .details = readable_error_body(event.raw(), call_.secrets)};
        complete();
    }

    // Called for both the creation and the completion. A missing or empty id is accepted and
    // leaves the known one alone; once an id is known, a different one fails the stream.
    Result<void> identify(json::Value interaction) {
        if (!interaction.is(json::Kind::object)) return invalid();
        json::Value id = interaction["id"];
        if (!is_given(id)) return {};
        if (!id.string()) return invalid();
        if (id.text().size() > limits_.id_bytes) return fail("IdentityTooLarge");
        if (id.text().empty()) return {};
        if (!response_id_.empty() && response_id_ != id.text()) return fail("ConflictingIdentity");
        response_id_ = id.text();
        return {};
    }

    // ---- steps

    // Calls `take` with each text among the parts; parts of other kinds say nothing to us.
    template <typename Take>
    Result<void> each_text(json::Value parts, const Take& take) {
        if (!is_given(parts)) return {};
        if (!parts.is(json::Kind::array)) return invalid();
        for (json::Value part : parts.items()) {
            if (!part["type"].string()) return invalid();
            if (part["type"].text() != "text") continue;
            auto text = part["text"].string();
            if (!text) return invalid();
            TRY(take(*text));
        }
        return {};
    }

    Result<void> start_step(json::Value event) {
        // Steps must arrive numbered 0, 1, 2 without gaps or repeats. A missing or unreadable
        // index is an empty optional, which never equals the size and so is refused here too.
        if (count_of(event["index"]) != steps_.size()) return invalid();
        if (steps_.size() == kMaxSteps) return fail("TooManySteps");
        json::Value step = event["step"];
        const std::string_view type = step["type"].text();
        if (!step["type"].string()) return invalid();
        if (type == "function_call") return start_call(step);
        if (type == "thought") return start_thought(step);
        const bool output = type == "model_output";
        // A step of an unknown type takes its place in the list, but its content is not read and
        // its deltas are ignored.
        steps_.push_back({output ? Step::Kind::output : Step::Kind::other});
        if (!output) return {};
        return each_text(step["content"], [this](std::string_view text) { return add_text(text); });
    }

    Result<void> start_thought(json::Value step) {
        steps_.push_back({Step::Kind::thought, thoughts_.size()});
        // The reference stays valid because nothing else is added to thoughts_ before this method
        // returns.
        Thought& thought = thoughts_.emplace_back();
        json::Value signature = step["signature"];
        if (is_given(signature) && !signature.string()) return invalid();
        TRY(keep(thought.signature, signature.text()));
        // Sent before the summary is read, so that the start comes ahead of the first
        // reasoning_delta.
        send(Kind::reasoning_started);
        return each_text(step["summary"], [&](std::string_view text) { return add_summary(thought, text); });
    }

    // Does all its checks before the call enters steps_ and calls_, so the index stored in the
    // step is the position the call is about to take. Calls are refused outright when the request
    // chose no tools.
    Result<void> start_call(json::Value step) {
        json::Value id = step["id"], arguments = step["arguments"];
        auto name = step["name"].string();
        if ((is_given(id) && !id.string()) || !name) return invalid();
        if (name->size() > kMaxFunctionName) return fail("IdentityTooLarge");
        if (call_.request.tool_choice == ModelRequest::ToolChoice::none) return fail("UnexpectedToolCall");
        if (calls_.size() == limits_.calls) return fail("TooManyTools");
        FunctionCall call{.name = std::string(*name)};
        // An id over the limit is dropped, not refused: the call goes on with an empty
        // provider_id, and claim() gets that empty text.
        if (id.text().size() <= limits_.id_bytes) call.provider_id = id.text();
        call.id = ids_.claim(call.provider_id);
        if (is_given(arguments) && !arguments.is(json::Kind::object)) return invalid();
        // An empty object adds nothing, which leaves start_arguments empty until deltas arrive.
        if (arguments.size() != 0) TRY(add_arguments(call.start_arguments, json::compact(arguments)));
        send(Kind::tool_call_started, {}, call.id, call.name);
        steps_.push_back({Step::Kind::call, calls_.size()});
        calls_.push_back(std::move(call));
        return {};
    }

    // Finds the step an event speaks of. A step that was never started or is already stopped makes
    // the event invalid. The pointer goes into steps_, so it must not be held across the start of
    // another step.
    Result<Step*> open_step(json::Value event) {
        auto index = count_of(event["index"]);
        if (!index || *index >= steps_.size() || !steps_[*index].open) return invalid();
        return &steps_[*index];
    }

    // The table says which member carries the piece and which kind of step may receive it. Unknown
    // delta types, and all deltas to `other` steps, are skipped; a known type in the wrong step is
    // invalid, such as arguments_delta for a model_output step.
    Result<void> delta(json::Value event) {
        const Step& step = *TRY(open_step(event));
        json::Value delta = event["delta"];
        if (!delta["type"].string()) return invalid();
        struct Row {
            std::string_view type, member;
            Step::Kind step;
        };
        static constexpr Row kRows[] = {{"text", "text", Step::Kind::output},
                                        {"thought_summary", "content", Step::Kind::thought},
                                        {"thought_signature", "signature", Step::Kind::thought},
                                        {"arguments_delta", "arguments", Step::Kind::call}};
        const Row* row = std::ranges::find(kRows, delta["type"].text(), &Row::type);
        if (row == std::end(kRows) || step.kind == Step::Kind::other) return {};
        json::Value piece = delta[row->member];
        if (step.kind != row->step) return invalid();
        // A thought summary wraps its text in one more object, and content of another type than
        // text is skipped. The other three rows hold the string directly.
        if (row->member == "content") {
            if (!piece.is(json::Kind::object)) return invalid();
            if (piece["type"].text() != "text") return {};
            piece = piece["text"];
        }
        if (!piece.string()) return invalid();
        if (step.kind == Step::Kind::output) return add_text(piece.text());
        if (step.kind == Step::Kind::call) {
            FunctionCall& call = calls_[step.at];
            TRY(add_arguments(call.streamed, piece.text()));
            send(Kind::tool_arguments_delta, piece.text(), call.id, call.name);
            return {};
        }
        Thought& thought = thoughts_[step.at];
        return row->member == "content" ? add_summary(thought, piece.text())
                                        : keep(thought.signature, piece.text());
    }

    Result<void> stop_step(json::Value event) {
        Step& step = *TRY(open_step(event));
        // Closing the step makes a later delta or a second stop with the same index fail in
        // open_step().
        step.open = false;
        // The arguments can be judged for depth only now, when their last piece is in. More than
        // 64 levels fails the stream.
        if (step.kind == Step::Kind::call && json::deeper_than(calls_[step.at].arguments(), 64))
            return fail("JsonTooDeep");
        return usage(event["usage"]);
    }

    Result<void> add_text(std::string_view piece) {
        TRY(append(text_, piece, limits_.text_bytes, "ContentTooLarge"));
        if (!piece.empty()) send(Kind::text_delta, piece);
        return {};
    }
    Result<void> add_arguments(std::string& arguments, std::string_view piece) {
        return append(arguments, piece, limits_.arguments_bytes, "ArgumentsTooLarge");
    }
    Result<void> add_summary(Thought& thought, std::string_view piece) {
        TRY(keep(thought.summary, piece));
        if (!piece.empty()) send(Kind::reasoning_delta, piece);
        return {};
    }
    // The budget is shared by the summaries and signatures of all thoughts, not given to each one:
    // with a limit of 100 bytes, a summary of 70 and a signature of 40 fail together. It counts
    // before appending, so the text never grows past the limit.
    Result<void> keep(std::string& text, std::string_view piece) {  // for the next request
        kept_bytes_ += piece.size();
        if (kept_bytes_ > limits_.replay_bytes) return fail("ReplayTooLarge");
        text += piece;
        return {};
    }

    // ---- the end

    Result<void> usage(json::Value usage) {
        if (!is_given(usage)) return {};
        if (!usage.is(json::Kind::object)) return invalid();
        struct Row {
            const char* member;
            std::optional<uint64_t>& count;
            bool required;
        };
        // Each row refers to a field of the decoder, so a later report overwrites an earlier one:
        // 5 output tokens at a step's stop and 12 at completion leave 12. Absent counts keep their
        // last value. An unreadable count is an error for input and output, and is passed over for
        // cached and thought tokens.
        for (const Row& row :
             {Row{"total_input_tokens", input_, true}, Row{"total_output_tokens", output_, true},
              Row{"total_cached_tokens", cached_, false}, Row{"total_thought_tokens", thought_, false}}) {
            json::Value value = usage[row.member];
            if (!is_given(value)) continue;
            auto count = count_of(value);
            if (!count && row.required) return invalid();
            if (count) row.count = count;
        }
        return {};
    }

    Result<void> completed(json::Value event) {
        json::Value interaction = event["interaction"];
        TRY(identify(interaction));
        TRY(usage(interaction["usage"]));
        auto status = interaction["status"].string();
        if (!status) return invalid();
        // These two statuses become a refusal and leave the phase at created, with no stop reason
        // set.
        if (*status == "failed" || *status == "cancelled") {
            fail_with(ProviderErrorClass::provider_error, event);
            return {};
        }
        if (*status == "completed") {
            stop_ = Stop::stop;
        } else if (*status == "incomplete") {
            stop_ = Stop::length;
        } else if (*status == "requires_action") {
            stop_ = Stop::tool_calls;
        } else {
            return fail("InvalidFinishReason");
        }
        // The provider's own word goes into the reply beside our stop reason.
        stop_text_ = *status;
        phase_ = Phase::completed;
        return {};
    }

    ModelResult reply() override {
        if (refusal_) return std::unexpected(std::move(*refusal_));
        auto made = finished();
        if (!made) return std::unexpected(stream_failure(std::move(made).error()));
        return std::move(*made);
    }

    // Moves the gathered text, ids and calls out of the decoder, so it can serve only one reply.
    // The phase and the calls are checked before anything is moved.
    Result<ModelReply> finished() {
        if (phase_ != Phase::completed) return fail(kInteractionWords.incomplete);
        TRY(check_calls());
        ModelReply reply{.response_id = std::move(response_id_),
                         .usage = {input_, output_, cached_, {}, thought_},
                         .stop_reason = stop_,
                         .stop_reason_text = std::move(stop_text_)};
        // Thoughts are paid for like the rest of the answer, and counted apart.
        uint64_t written = 0;
        // With 100 output and 40 thought tokens the reply says 140 for output and still 40 for
        // thoughts. If neither was reported the output count stays empty instead of becoming zero,
        // and a sum that overflows is held at the maximum.
        if (output_ || thought_)
            reply.usage.output = __builtin_add_overflow(output_.value_or(0), thought_.value_or(0), &written)
                                     ? std::numeric_limits<uint64_t>::max()
                                     : written;
        reply.message.text = std::move(text_);
        for (FunctionCall& call : calls_)
            reply.message.tool_calls.push_back(finished_call(
                std::move(call.id), call.provider_id, std::move(call.name), std::string(call.arguments())));
        if (!thoughts_.empty()) reply.message.replay = TRY(replay());
        return reply;
    }

    Result<void> check_calls() const {
        if (stop_ != Stop::length) {
            // True when the two facts disagree: requires_action without a call, or completed with
            // one. An answer cut off by length skips this test, since it may have ended before or
            // after a call.
            if ((stop_ == Stop::tool_calls) == calls_.empty()) return fail("InconsistentFinishReason");
            if (calls_.empty() && call_.request.tool_choice == ModelRequest::ToolChoice::required)
                return fail("RequiredToolMissing");
        }
        for (const FunctionCall& call : calls_) {
            if (!is_tool_name(call.name)) return fail("InvalidToolName");
            // Checked again because completion does not demand that every step was stopped, and a
            // call still open has not passed the depth check in stop_step().
            if (json::deeper_than(call.arguments(), 64)) return fail("JsonTooDeep");
        }
        return {};
    }

    // Writes the thoughts as an array of steps in the order they came, tied to the provider and
    // model that made them. A thought without a summary gets an empty array there, and its
    // signature is kept all the same.
    Result<ProviderReplay> replay() const {
        ProviderReplay replay{call_.provider, call_.request.model, {}};
        json::Writer json(replay.parts_json);
        json.begin_array();
        for (const Thought& thought : thoughts_) {
            json.begin_object().member("type", "thought").member("signature", thought.signature);
            json.key("summary").begin_array();
            if (!thought.summary.empty())
                json.begin_object().member("type", "text").member("text", thought.summary).end_object();
            json.end_array().end_object();
        }
        json.end_array();
        // The size is measured anew because member names, quotes and escapes add to the bytes that
        // keep() counted.
        if (replay.parts_json.size() > limits_.replay_bytes) return fail("ReplayTooLarge");
        return replay;
    }

    Phase phase_{};
    std::vector<Step> steps_;
    std::vector<FunctionCall> calls_;
    std::vector<Thought> thoughts_;
    // Bytes of all summaries and signatures so far; only keep() changes it.
    size_t kept_bytes_ = 0;
    std::string text_, response_id_, stop_text_;
    // Empty means not reported, which finished() tells apart from zero.
    std::optional<uint64_t> input_, output_, cached_, thought_;
    Stop stop_{};
    std::optional<ModelFailure> refusal_;
};

}  // namespace

std::unique_ptr<Decoder> make_gemini_decoder(const StreamCall& call) {
    return std::make_unique<GeminiDecoder>(call);
}

}  // namespace zelk::providers::wire
