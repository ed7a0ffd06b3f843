/*
 * Turns the end of a model call into the record that is kept of it, and supplies the words it is
 * written with. record_call takes one of two paths: a failed result gives its error and returns
 * early, while a reply that arrived is still judged by completion_problem, so it too can be
 * recorded as failed. Texts that came from the server pass through storable first. The functions
 * share no state, and apart from reading the clocks their results depend on their arguments alone.
 */
#include "engine/providers/call_record.h"

#include <algorithm>

#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "engine/config/words.h"
#include "engine/providers/errors.h"

namespace zelk::providers {

namespace {

// A text is kept whole or dropped whole, never cut, so a stored id is always the one the server
// sent. 256 bytes still pass and 257 don't; a tab, a line break or a DEL byte empties it too.
std::string storable(std::string_view text) {
    bool plain = text.size() <= 256 && is_utf8(text) &&
                 std::ranges::none_of(text, [](unsigned char c) { return c < 32 || c == 127; });
    return std::string(plain ? text : "");
}

// What is wrong with a reply that came whole: "interrupted" (no finish), "invalid_completion" (its finish and
// its calls contradict each other), "content_filter", "provider_error"; empty for a good one.
std::string_view completion_problem(const ModelReply& reply) {
    const auto& calls = reply.message.tool_calls;
    if (!reply.stop_reason) return "interrupted";
    bool contradicts = false;
    switch (*reply.stop_reason) {
        // Calls that the provider ran itself may accompany a plain stop, since nothing is left to
        // run here. One call of any other kind contradicts it; with no calls at all, all_of is
        // true and the reply is good.
        case ModelReply::Stop::stop:
            contradicts = !std::ranges::all_of(calls, &ToolCall::provider_executed);
            break;
        // Running out of length contradicts nothing, whether or not the reply holds calls.
        case ModelReply::Stop::length: break;
        case ModelReply::Stop::content_filter: return "content_filter";
        case ModelReply::Stop::provider_error: return "provider_error";
        case ModelReply::Stop::tool_calls: contradicts = calls.empty(); break;
        case ModelReply::Stop::other: contradicts = !calls.empty(); break;
    }
    return contradicts ? "invalid_completion" : "";
}

}  // namespace

std::string_view purpose_word(ModelRequest::Purpose purpose) {
    using Purpose = ModelRequest::Purpose;
    static constexpr auto kPurposes = enum_words<Purpose>({{Purpose::agent, "agent"},
                                                           {Purpose::compaction, "compaction"},
                                                           {Purpose::vision, "vision"},
                                                           {Purpose::title, "title"},
                                                           {Purpose::permission_review, "permission_review"},
                                                           {Purpose::auxiliary, "auxiliary"}});
    return kPurposes[purpose];
}

std::string_view stop_word(ModelReply::Stop stop) {
    using Stop = ModelReply::Stop;
    static constexpr auto kWords = enum_words<Stop>({{Stop::stop, "stop"},
                                                     {Stop::length, "length"},
                                                     {Stop::content_filter, "content_filter"},
                                                     {Stop::tool_calls, "tool_calls"},
                                                     {Stop::provider_error, "provider_error"},
                                                     {Stop::other, "other"}});
    return kWords[stop];
}

ModelCallRecord record_call(const ProviderRef& provider, std::string_view model, int64_t started_at_ms,
                            const ModelResult& result) {
    using Outcome = ModelCallRecord::Outcome;
    // started_at_ms must come from the same monotonic clock as the end time. A start that lies
    // ahead of now gives 0, where the cast to unsigned would otherwise make a huge number.
    ModelCallRecord record{
        .at_ms = wall_ms(),
        .elapsed_ms = static_cast<uint64_t>(std::max<int64_t>(0, monotonic_ms() - started_at_ms)),
        .provider = config::provider_word(provider),
        .model = std::string(model)};
    if (!result) {
        const ModelFailure& failure = result.error();
        record.outcome = failure.error == "Cancelled" ? Outcome::cancelled : Outcome::failed;
        // The class of the error is preferred over its name, so a ProviderError classed as rate
        // limited is recorded as "rate_limited".
        record.failure = failure.error_class ? class_word(*failure.error_class) : failure.error.name;
        record.retry_after_s = failure.retry_after_s;
        return record;
    }
    record.showed_text = !result->message.text.empty();
    record.served_by = storable(result->served_by);
    record.served_model = storable(result->served_model);
    record.generation_id = storable(result->response_id);
    if (result->stop_reason) record.finish = stop_word(*result->stop_reason);
    // An empty word leaves the outcome as the record was created; any other marks the call failed,
    // though its finish and token counts are still kept.
    record.failure = completion_problem(*result);
    if (!record.failure.empty()) record.outcome = Outcome::failed;
    record.input_tokens = result->usage.input;
    record.output_tokens = result->usage.output;
    return record;
}

std::string first_response_notice(std::string_view connection, uint32_t limit_ms) {
    // Whole seconds are written as seconds: 30000 gives "30 s", while 1500 has a remainder and
    // gives "1500 ms".
    std::string limit =
        limit_ms % 1000 ? std::to_string(limit_ms) + " ms" : std::to_string(limit_ms / 1000) + " s";
    return cut_end(std::string(connection) + " did not send a first response within " + limit +
                       "; raise timeouts.first_response_ms for this connection in settings",
                   256);
}

}  // namespace zelk::providers
