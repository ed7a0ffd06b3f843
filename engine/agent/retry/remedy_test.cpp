/*
 * Checks both remedy_for functions against tables of failures and replies, each with the remedy
 * expected for it. Many rows repeat one failure under different Tried values, since the point is
 * the order: which remedy comes first, and what follows once it is used up or doesn't apply. A row
 * that fails prints the provider's text, if any, and the expected remedy's word.
 */
#include "engine/agent/retry/remedy.h"

#include <gtest/gtest.h>

#include "engine/providers/errors.h"

namespace zelk::agent {
namespace {

using providers::ModelFailure;
using providers::ModelReply;

TEST(Remedy, IsForWhatWentWrongAndWasNotTriedYet) {
    using enum Remedy::Kind;
    using enum providers::ProviderErrorClass;
    const auto refused = [](providers::ProviderErrorClass error_class, std::string words = {}) {
        return ModelFailure{.error = {"ProviderError"}, .error_class = error_class, .details = words};
    };
    // Used three times: with cache marks sent they go first, even beside new images; with only new
    // images those go; with neither it is a plain rejection to wait on.
    const ModelFailure unmarked = refused(invalid_request, "cache_control: Extra inputs are not permitted");
    // Has no class: the error's name and body_sent alone have to lead to fewer_calls.
    const ModelFailure flood{.error = {"TooManyTools"}, .body_sent = true};
    ModelFailure prefill = refused(
        invalid_request, "does not support assistant message prefill: it must end with a user message");
    // The prefill check insists on status 400; without it this would be an ordinary rejection.
    prefill.http_status = 400;
    // The class says only provider_error, so it is the 422 that makes the word "system" count as a
    // refusal of cache marks.
    ModelFailure unprocessable = refused(provider_error, R"({"detail":[{"loc":["body","system"]}]})");
    unprocessable.http_status = 422;
    // Names the output limit and the context length at once. With raised_length the limit is taken
    // back; without it the same text means compacting.
    const ModelFailure longer = refused(
        invalid_request, "'max_tokens' is too large: 65536. This model's maximum context length is 32768");
    struct Case {
        ModelFailure failure;
        Tried tried;
        Remedy remedy;
    };
    // The order of the checks shows in pairs of rows. One 401 first asks for a new credential,
    // then waits for a sign-in or gives up, depending on whose credential it was. The last row has
    // neither class nor transport trouble, so failure_kind returns nothing and the remedy is to
    // give up.
    for (const Case& c : {
             Case{refused(request_too_large), {.smaller_body = true}, {smaller_body}},
             Case{refused(request_too_large), {}, {compact}},
             Case{refused(invalid_request, "prompt is too long: 9 tokens > 8 maximum"), {}, {compact}},
             Case{unmarked, {.new_images = true, .cache_marks = true}, {no_cache_marks}},
             Case{longer, {.raised_length = true}, {usual_length}},
             Case{longer, {}, {compact}},
             Case{unprocessable, {.cache_marks = true}, {no_cache_marks}},
             Case{unmarked, {.new_images = true}, {fewer_images}},
             Case{unmarked, {}, {wait, TurnFailureKind::rejected}},
             Case{prefill, {.ends_with_result = true}, {after_result}},
             Case{prefill,
                  {.after_result = true, .ends_with_result = true},
                  {wait, TurnFailureKind::rejected}},
             Case{flood, {.fewer_calls = 1}, {fewer_calls}},
             Case{flood, {.fewer_calls = 2}, {give_up}},
             Case{refused(unauthorized), {.new_images = true}, {new_credential}},
             Case{refused(unauthorized),
                  {.credential = CredentialSource::zelk_login, .new_credential = true},
                  {wait, TurnFailureKind::sign_in}},
             Case{refused(unauthorized),  // a key of one's own: waiting mends nothing
                  {.credential = CredentialSource::configured, .new_credential = true},
                  {give_up}},
             Case{refused(unavailable), {.new_images = true}, {wait, TurnFailureKind::server}},
             Case{{.transport = ModelFailure::Transport::unreachable}, {}, {wait, TurnFailureKind::offline}},
             Case{{.error = {"InvalidToolHistory"}}, {}, {give_up}},
         })
        EXPECT_EQ(remedy_for(c.failure, c.tried), c.remedy)
            << c.failure.details << " " << remedy_word(c.remedy.kind);
}

TEST(Remedy, IsForAnswersThatEndedBadly) {
    using enum Remedy::Kind;
    using Stop = ModelReply::Stop;
    using Failure = ModelReply::Failure;
    struct Case {
        ModelReply reply;
        Remedy remedy;
    };
    // The empty reply has no stop reason and no failure, so it counts as dropped. The three rows
    // with provider_error differ only in their texts: an overflow, an unreadable call, and
    // nothing, which is left to the server kind.
    for (const Case& c :
         {Case{{}, {wait, TurnFailureKind::dropped}},
          Case{{.failure = Failure::rate_limited}, {wait, TurnFailureKind::rate_limited}},
          Case{{.failure = Failure::non_retryable}, {give_up}},
          Case{{.stop_reason = Stop::content_filter}, {wait, TurnFailureKind::content_filter}},
          Case{{.stop_reason = Stop::provider_error, .error_text = "prompt is too long"}, {compact}},
          Case{{.stop_reason = Stop::provider_error, .stop_reason_text = "MALFORMED_FUNCTION_CALL"},
               {fewer_calls}},
          Case{{.stop_reason = Stop::provider_error}, {wait, TurnFailureKind::server}}})
        EXPECT_EQ(remedy_for(c.reply, {}), c.remedy) << remedy_word(c.remedy.kind);
}

}  // namespace
}  // namespace zelk::agent
