#pragma once
#include <optional>
#include <string_view>

#include "engine/agent/events.h"
#include "engine/agent/retry/machine.h"

namespace zelk::agent {

// What a provider's refusal asks for. Each of these reads one failure and answers one question.
bool is_context_overflow(const providers::ModelFailure& failure);
bool is_context_overflow(const providers::ModelReply& reply);      // found once the stream had begun
bool has_unreadable_call(const providers::ModelReply& reply);      // which the provider refused to hand on
bool is_quota_error(std::string_view body);                        // no credits, or no card
bool is_effort_update_unsupported(std::string_view body);          // of a change amid the conversation
bool refuses_cache_marks(const providers::ModelFailure& failure);  // of a body that has them
bool refuses_output_limit(const providers::ModelFailure& failure);
bool refuses_prefill(const providers::ModelFailure& failure);  // a conversation must end with the user

int failure_status(const providers::ModelFailure& failure);  // the HTTP status, or one that says as much

// How the retry rules see the failure. Nothing: asking again is pointless, and the person can't help either.
std::optional<TurnFailureKind> failure_kind(const providers::ModelFailure& failure, CredentialSource source);

// The same with the time that the provider asked for.
RetryFailure retry_failure(TurnFailureKind kind, const providers::ModelFailure& failure);

// What people read about a refusal: the provider's words, a hint, and the figures behind it.
SessionText refusal_notice(const providers::ModelFailure& failure, bool in_terminal);

}  // namespace zelk::agent
