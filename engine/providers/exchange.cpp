/*
 * Posts one request to a model provider, feeds the streamed answer to a decoder and returns either
 * the decoded result or a described failure. `run` times the call and `send` performs it, while
 * the client calls back into `start` for the head and `take` for each piece of the body. These
 * callbacks leave the status, byte counts and refusal text in members, from which `refused`,
 * `broken` and `note` are then worked out. Each call of `exchange` builds a new object, as nothing
 * in it is reset.
 */
#include "engine/providers/exchange.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/providers/call_record.h"
#include "engine/providers/errors.h"
#include "engine/providers/network_calls.h"

namespace zelk::providers {
namespace {

using std::chrono::milliseconds;

class Exchange {
public:
    Exchange(std::string_view who, http::Request& request, std::span<const Secret> secrets,
             wire::Decoder& decoder, const AnswerRules& rules)
        : who_(who), request_(request), secrets_(secrets), decoder_(decoder), rules_(rules) {}

    ModelResult run(const Cancel& cancel) {
        const int64_t at = wall_ms(), start = monotonic_ms();
        ModelResult result = send(cancel);
        // Comes before the note, so that whatever the rule does to the error is in the record too.
        if (!result && rules_.explained) rules_.explained(result.error());
        note(result, at, start);
        return result;
    }

private:
    void note(const ModelResult& result, int64_t at, int64_t start) const {
        const ModelRequest& asked = decoder_.request();
        // The duration is kept from going below zero and the byte count is capped, as both are
        // narrowed to 32 bits.
        NetworkCall call{.at_ms = at,
                         .turn = asked.turn,
                         .step = asked.step,
                         .by_subagent = !asked.parent_session_id.empty(),
                         .session = asked.session_id,
                         .duration_ms = static_cast<uint32_t>(std::max<int64_t>(0, monotonic_ms() - start)),
                         .response_bytes = static_cast<uint32_t>(std::min<size_t>(received_, UINT32_MAX)),
                         .status = static_cast<int>(status_),
                         .model = asked.model,
                         .provider = std::string(who_),
                         .effort = asked.effort.value_or("")};
        // Only a search asks for a tool that it doesn't bring along: the gateway's own.
        if (asked.tool_choice == ModelRequest::ToolChoice::required && asked.tools.empty()) {
            call.kind = NetworkCall::Kind::web_search;
            call.web_searches = 1;
        }
        // Stays unset unless a piece arrived under status 200; the body of a refusal is no output.
        if (first_piece_at_) call.first_output_ms = static_cast<uint32_t>(*first_piece_at_ - start);
        if (result) {
            const UsageRecord& usage = result->usage;
            call.input_tokens = usage.input;
            call.output_tokens = usage.output;
            call.cache_read_tokens = usage.cache_read;
            call.cache_write_tokens = usage.cache_write;
            call.served_by = result->served_by;
            call.generation_id = result->response_id;
            call.stop_reason = result->stop_reason ? stop_word(*result->stop_reason) : "";
            call.provider_stop_reason = result->stop_reason_text;
        } else {
            call.error = result.error().error.name;
            call.provider_error = result.error().details;
            call.request_shape = result.error().diagnostics;
        }
        note_network_call(std::move(call));
    }

    ModelResult send(const Cancel& cancel) {
        request_.method = "POST";
        // The caller's callback is moved into the wrapper before the member is overwritten. The
        // exchange on `sent_` passes on the first call only, and `broken` later reads the flag to
        // tell whether the body had gone out.
        request_.sent = [this, tell = std::move(request_.sent)] {
            if (!std::exchange(sent_, true) && tell) tell();
        };
        http::BodySink sink{[this](const http::Response& head) { return start(head); },
                            [this](std::string_view piece) { return take(piece); }};
        const auto first_byte = request_.limits.first_byte;
        auto response = http::Client::shared().send(request_, cancel, &sink);
        // "Stopped" falls through on purpose: when `take` ends the transfer, the status and the
        // decoder know the reason, and the client's error does not.
        if (!response && response.error().error != "Stopped")
            return std::unexpected(broken(response.error(), first_byte));
        if (status_ != 200) return std::unexpected(refused());
        ModelResult result = decoder_.finish();
        if (!result) {
            // An answer with status 200 has begun, so the request must have gone out, whatever the
            // decoder disliked.
            result.error().body_sent = true;
            explain(result.error().error);
        }
        return result;
    }

    // Runs ahead of the body, so `take` can rely on `status_` to tell an answer from a refusal.
    bool start(const http::Response& head) {
        status_ = static_cast<uint32_t>(head.status);
        retry_after_s_ = retry_after_seconds(head.header("Retry-After"));
        // A refusal has no reason to be slow. The client looks at the limit before each wait.
        if (status_ != 200)
            request_.limits.total = Deadline::in_ms(30'000).or_earlier(request_.limits.total);
        else if (rules_.accepted)
            rules_.accepted();
        return true;
    }

    // A web page in place of a model's answer comes from a wrong address, or from a
    // network that wants a sign-in.
    void explain(Error& error) const {
        const std::string_view begins = trim(start_);
        constexpr std::string_view kFields[] = {"data:", "event:", "id:", "retry:", ":"};
        auto is_stream = [&](std::string_view field) { return begins.starts_with(field); };
        // An existing text is kept, and a body that begins like an event stream is left to the
        // decoder's own error. A body that begins with "<html>" passes this check and is quoted.
        if (begins.empty() || !error.text.empty() || std::ranges::any_of(kFields, is_stream)) return;
        std::string shown(begins);
        // Masked before the text is shortened to 60, since a secret cut in two would no longer
        // match.
        mask_secrets(shown, secrets_);
        error.text = fmt::format("what {} sent is no model's answer: {}", who_, one_line(shown, 60));
    }

    bool take(std::string_view piece) {
        if (status_ == 200 && !first_piece_at_) first_piece_at_ = monotonic_ms();
        received_ += piece.size();
        // Keeps just the beginning. At most 127 bytes are there when another 128 are added, so it
        // stays within 255.
        if (start_.size() < 128) start_ += piece.substr(0, 128);
        if (status_ == 200) return decoder_.add(piece);
        refusal_ += piece;
        // The piece is added before the comparison, so an overlong refusal really exceeds the
        // limit, and `refused` can tell it from one that fits exactly.
        return refusal_.size() <= rules_.most_refusal_bytes;
    }

    ModelFailure refused() {
        const bool too_long = refusal_.size() > rules_.most_refusal_bytes;
        // A rule of the provider's own replaces the general reading. It gets an empty body when
        // the refusal was too long, not a truncated one.
        if (rules_.refused)
            return rules_.refused(static_cast<int>(status_), too_long ? std::string_view() : refusal_,
                                  retry_after_s_);
        ModelFailure failure{.error = {"ProviderError"},
                             .http_status = status_,
                             .retry_after_s = retry_after_s_,
                             .details = too_long ? std::string(rules_.refusal_too_long)
                                                 : readable_error_body(refusal_, secrets_),
                             .body_sent = true};
        auto error_class = classify_status(static_cast<int>(status_));
        // A status without a class, such as 404, becomes provider_error here. Only a 429 can still
        // change, by what the details say.
        failure.error_class =
            refine_rate_limit(error_class.value_or(ProviderErrorClass::provider_error), failure.details);
        return failure;
    }

    ModelFailure broken(const http::Failure& reason, milliseconds first_byte) {
        using Phase = http::Failure::Phase;
        ModelFailure failure{.error = reason.error, .body_sent = sent_};
        if (failure.error == "ConnectionSetupTimedOut") failure.error.name = "Timeout";
        // Uses the name in `reason`, not the one just changed: "ConnectionSetupTimedOut" means
        // unreachable, whereas "Timeout" would make it interrupted.
        failure.transport = transport_failure(reason.error.name);
        if (failure.error != "Timeout" && failure.error != "StreamStalled") return failure;
        // A timeout while still sending counts as waiting for the first response.
        bool first_response = reason.phase == Phase::first_byte || reason.phase == Phase::send;
        trace("provider", "{}: {} by timeouts.{}", who_, failure.error.name,
              reason.phase == Phase::connect ? "connect_ms"
              : first_response               ? "first_response_ms"
                                             : "stall_ms");
        // The limit is reported only when it was what ran out. Once the total deadline has passed,
        // the wait for the first byte is not to blame.
        if (failure.error == "Timeout" && first_response && !request_.limits.total.passed())
            failure.first_response_limit_ms = static_cast<uint32_t>(first_byte.count());
        return failure;
    }

    std::string_view who_;
    // Held by reference and changed during the call: `send` sets the method and wraps `sent`, and
    // `start` may shorten the total limit.
    http::Request& request_;
    std::span<const Secret> secrets_;
    wire::Decoder& decoder_;
    const AnswerRules& rules_;
    uint32_t status_ = 0;
    std::optional<uint32_t> retry_after_s_;
    std::string start_, refusal_;  // start_: of the body
    size_t received_ = 0;
    std::optional<int64_t> first_piece_at_;
    bool sent_ = false;
};

}  // namespace

ModelResult exchange(std::string_view who, http::Request& request, std::span<const Secret> secrets,
                     wire::Decoder& decoder, const Cancel& cancel, const AnswerRules& rules) {
    return Exchange(who, request, secrets, decoder, rules).run(cancel);
}

}  // namespace zelk::providers
