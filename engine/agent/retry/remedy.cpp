/*
 * Chooses what to do after a failed request or a reply that ended badly. Both remedy_for functions
 * test from the most specific sign to the most general, and the first that applies wins; Tried
 * rules out what was used up or can't be changed. What no remedy fits ends in waiting, with the
 * kind of trouble that the retry rules need, or in giving up.
 */
#include "engine/agent/retry/remedy.h"

#include "base/text/enum_words.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/turn/output_limit.h"
#include "engine/providers/errors.h"

namespace zelk::agent {
namespace {

using Means = Remedy::Kind;
using providers::ModelFailure;
using providers::ModelReply;
using providers::ProviderErrorClass;

constexpr unsigned kMostFewerCalls = 2;

struct RemedyWords {
    std::string_view word, cause;
};
// `wait` has no cause of its own because resent_cause takes the trouble's title instead; after
// `give_up` nothing is sent again.
constexpr auto kRemedies =
    enum_table<Means, RemedyWords>({{Means::compact, {"compact", "Conversation too long"}},
                                    {Means::smaller_body, {"smaller_body", "Request too large"}},
                                    {Means::fewer_images, {"fewer_images", "New images refused"}},
                                    {Means::fewer_calls, {"fewer_calls", "Unreadable tool calls"}},
                                    {Means::no_cache_marks, {"no_cache_marks", "Cache marks refused"}},
                                    {Means::usual_length, {"usual_length", "Output limit refused"}},
                                    {Means::new_credential, {"new_credential", "Credential refused"}},
                                    {Means::after_result, {"after_result", "Last message refused"}},
                                    {Means::wait, {"wait", ""}},
                                    {Means::give_up, {"give_up", ""}}});

// Nobody but the model can do better.
Remedy other_calls(const Tried& tried) {
    // With 0 or 1 such attempts behind it the model is asked once more; with 2 it ends.
    return {tried.fewer_calls < kMostFewerCalls ? Means::fewer_calls : Means::give_up};
}

// A refusal may be meant for them.
bool may_refuse_images(const ModelFailure& failure) {
    // A quota error may share these classes, and leaving images out wouldn't pay for anything.
    return !is_quota_error(failure.details) && (failure.error_class == ProviderErrorClass::invalid_request ||
                                                failure.error_class == ProviderErrorClass::provider_error);
}

}  // namespace

Remedy remedy_for(const ModelFailure& failure, const Tried& tried) {
    if (failure.body_sent && !oversized_calls_message(failure.error.name).empty()) return other_calls(tried);
    // If the body can't shrink, the same class counts as an overflow below and leads to
    // compacting.
    if (failure.error_class == ProviderErrorClass::request_too_large && tried.smaller_body)
        return {Means::smaller_body};
    // Before the overflow check, as one message may name both max_tokens and the context length.
    // Taking back the raised limit is cheaper than compacting.
    if (tried.raised_length && refuses_output_limit(failure)) return {Means::usual_length};
    if (is_context_overflow(failure)) return {Means::compact};
    if (tried.cache_marks && refuses_cache_marks(failure)) return {Means::no_cache_marks};
    if (tried.ends_with_result && !tried.after_result && refuses_prefill(failure))
        return {Means::after_result};
    // Tried once between waits. A second 401 goes on to failure_kind, which waits for a sign-in
    // or, with a key of one's own, gives up.
    if (failure.error_class == ProviderErrorClass::unauthorized && !tried.new_credential)
        return {Means::new_credential};
    // Only a guess, so it comes after every refusal that names its reason.
    if (tried.new_images && may_refuse_images(failure)) return {Means::fewer_images};
    const auto trouble = failure_kind(failure, tried.credential);
    return trouble ? Remedy{Means::wait, *trouble} : Remedy{Means::give_up};
}

Remedy remedy_for(const ModelReply& reply, const Tried& tried) {
    using Failure = ModelReply::Failure;
    if (has_unreadable_call(reply)) return other_calls(tried);
    if (is_context_overflow(reply)) return {Means::compact};
    // Ahead of the content filter and the rest, which would all wait and try again.
    if (reply.failure == Failure::non_retryable) return {Means::give_up};
    if (reply.stop_reason == ModelReply::Stop::content_filter)
        return {Means::wait, TurnFailureKind::content_filter};
    if (reply.failure == Failure::rate_limited) return {Means::wait, TurnFailureKind::rate_limited};
    // Neither a stop reason nor a failure: the stream just ended, which counts as a lost
    // connection and not as a server error.
    const bool cut_off = !reply.stop_reason && reply.failure == Failure::none;
    return {Means::wait, cut_off ? TurnFailureKind::dropped : TurnFailureKind::server};
}

std::string_view remedy_word(Means kind) { return kRemedies[kind].word; }

std::string_view resent_cause(const Remedy& remedy) {
    return remedy.kind == Means::wait ? failure_title(remedy.trouble) : kRemedies[remedy.kind].cause;
}

}  // namespace zelk::agent
