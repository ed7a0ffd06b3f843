/*
 * Reads a failed model request and turns it into what the retry rules and the person need. Small
 * predicates look at the error class, the HTTP status and the body; failure_kind asks some of them
 * first and only then goes by the class alone, so its order decides between overlapping signs.
 * retry_failure adds a title and the provider's delays to that kind, and refusal_notice builds the
 * text to read, with secrets taken out of the provider's words. Nothing here keeps state between
 * calls.
 */
#include "engine/agent/retry/provider_failure.h"

#include <fmt/format.h>

#include <algorithm>
#include <initializer_list>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"
#include "engine/providers/account/credits.h"
#include "engine/providers/errors.h"

namespace zelk::agent {

using providers::ModelFailure;
using providers::ProviderErrorClass;

// A request that is too large counts by its class alone. An invalid request counts only if its
// text speaks of an overflow, and under other classes the same words mean nothing.
bool is_context_overflow(const ModelFailure& failure) {
    if (failure.error_class == ProviderErrorClass::request_too_large) return true;
    return failure.error_class == ProviderErrorClass::invalid_request &&
           providers::speaks_of_overflow(failure.details);
}

bool is_context_overflow(const providers::ModelReply& reply) {
    using Reply = providers::ModelReply;
    // The error text counts only for a reply that really failed; one that merely carries such text
    // must not set off compacting.
    const bool failed =
        reply.stop_reason == Reply::Stop::provider_error || reply.failure != Reply::Failure::none;
    return failed && providers::speaks_of_overflow(reply.error_text);
}

bool has_unreadable_call(const providers::ModelReply& reply) {
    return reply.stop_reason == providers::ModelReply::Stop::provider_error &&
           reply.stop_reason_text == "MALFORMED_FUNCTION_CALL";
}

// The code decides, and the type only stands in where the code is no string:
// {"type":"insufficient_quota"} is enough, but beside "code":"invalid" that type isn't looked at.
// A body that isn't JSON is no quota error.
bool is_quota_error(std::string_view body) {
    auto parsed = json::Document::parse(std::string(body));
    if (!parsed) return false;
    json::Value error = parsed->root()["error"];
    std::string_view code = error["code"].string().value_or(error["type"].text());
    return code == "insufficient_quota" || code == "credit_card_required";
}

bool is_effort_update_unsupported(std::string_view body) {
    auto parsed = json::Document::parse(std::string(body));
    if (!parsed) return false;
    json::Value error = parsed->root()["error"];
    // The type alone is too broad, so the message or the named functionality has to confirm it.
    // All are compared whole: any rewording by the provider turns this into false.
    return error["type"].text() == "AI_UnsupportedFunctionalityError" &&
           (error["message"].text() == "Configuration updates are only supported by GPT-6 and later models" ||
            error["param"]["functionality"].text() == "Message-level reasoningEffortUpdate");
}

bool refuses_prefill(const ModelFailure& failure) {
    return failure.http_status == 400u &&
           failure.details.contains("does not support assistant message prefill") &&
           failure.details.contains("must end with a user message");
}

// Whether the provider found something wrong with one of these members of the body.
static bool refuses_any(const ModelFailure& failure, std::initializer_list<std::string_view> members) {
    // A 422 counts under any class. The names are searched for anywhere in the body, so a mere
    // mention is a hit, and callers should ask only when the request had such a member.
    return (failure.error_class == ProviderErrorClass::invalid_request || failure.http_status == 422u) &&
           std::ranges::any_of(members, [&](auto member) { return failure.details.contains(member); });
}

bool refuses_cache_marks(const ModelFailure& failure) {
    return refuses_any(failure, {"cache_control", "system"});
}

bool refuses_output_limit(const ModelFailure& failure) {
    return refuses_any(failure, {"max_tokens", "max_completion_tokens", "max_output_tokens"});
}

int failure_status(const ModelFailure& failure) {
    // A real status wins. Without one the class stands in, as 429 for rate_limited; no class at
    // all is treated like provider_error and gives 502.
    if (failure.http_status) return static_cast<int>(*failure.http_status);
    auto error_class = failure.error_class.value_or(ProviderErrorClass::provider_error);
    return error_class == ProviderErrorClass::provider_error ? 502 : providers::class_status(error_class);
}

namespace {

// The sources where signing in again can mend a 401. For the others failure_kind returns nothing,
// so nobody waits for a sign-in that wouldn't help.
bool signs_in(CredentialSource source) {
    return source == CredentialSource::zelk_login || source == CredentialSource::chatgpt_subscription ||
           source == CredentialSource::grok_subscription || source == CredentialSource::google_subscription;
}

std::optional<TurnFailureKind> transport_kind(ModelFailure::Transport transport) {
    using enum ModelFailure::Transport;
    switch (transport) {
        case none: return {};
        case unreachable: return TurnFailureKind::offline;
        case malformed_stream: return TurnFailureKind::unreadable;
        case interrupted:
        case stalled:
        case unexpected: break;
    }
    return TurnFailureKind::dropped;
}

}  // namespace

std::optional<TurnFailureKind> failure_kind(const ModelFailure& failure, CredentialSource source) {
    // Without a class only the transport can tell what happened. This also guards the dereference
    // in the switch below.
    if (!failure.error_class) return transport_kind(failure.transport);
    using enum ProviderErrorClass;
    if (failure.plan_paused) return TurnFailureKind::daily_limit;
    // Has to come before the switch: a body with insufficient_quota may be classed as
    // rate_limited, and would then be retried as if time could help.
    if (failure.error_class == quota_exhausted || is_quota_error(failure.details))
        return TurnFailureKind::quota;
    // An overflow may be classed as invalid_request, which the switch would turn into rejected,
    // and nobody would compact.
    if (is_context_overflow(failure)) return TurnFailureKind::too_long;
    switch (*failure.error_class) {
        case rate_limited: return TurnFailureKind::rate_limited;
        case server_error:
        case bad_gateway:
        case unavailable:
        case gateway_timeout: return TurnFailureKind::server;
        case unauthorized: return signs_in(source) ? std::optional(TurnFailureKind::sign_in) : std::nullopt;
        default: return TurnFailureKind::rejected;
    }
}

RetryFailure retry_failure(TurnFailureKind kind, const ModelFailure& failure) {
    RetryFailure about{.kind = kind};
    if (kind == TurnFailureKind::sign_in && failure.error == "MissingCredentials")
        about.title = failure.error.text.empty() ? "Not signed in" : failure.error.text;
    if (failure.error == "CredentialTemporarilyUnavailable") about.title = "Credential refresh failed";
    if (kind == TurnFailureKind::offline) about.title = failure.message;
    // Keeps the product within 32 bits: 4294967 s still fit as 4294967000 ms. A longer time is
    // left out instead of wrapping round to a short one.
    if (failure.retry_after_s && *failure.retry_after_s <= UINT32_MAX / 1000)
        about.retry_after_ms = *failure.retry_after_s * 1000;
    // The schedule is only a view, so the delays must outlive the result. An empty list stays
    // unset, because a schedule without delays would mean giving up at once.
    if (!failure.retry_delays_ms.empty()) about.schedule = failure.retry_delays_ms;
    return about;
}

namespace {

constexpr size_t kNoticeBytes = 1024;

std::string plan_hint(std::string_view message) {
    // The message is lowered first, so the phrases below must be in lower case. Each hint starts
    // with a line break, as it is appended to the notice.
    const std::string text = lower_ascii(message);
    if (text.contains("quillet credits are used up"))
        return "\n└ This API key spends only Quillet credit. Wait for the next billing period, or use a "
               "standard API key or /login.";
    if (text.contains("scoped to brantel quillet"))
        return "\n└ This API key works only with Quillet models at standard speed. Choose one under Quillet "
               "in /models, or use a standard API key.";
    if (text.contains("requires an active brantel quillet"))
        return "\n├ Subscribe to Quillet: " + providers::plan_page() +
               "\n└ Or switch to the team that has Quillet: /login";
    return {};
}

}  // namespace

SessionText refusal_notice(const ModelFailure& failure, bool in_terminal) {
    const int status = failure_status(failure);
    SessionText notice{.kind = SessionText::Kind::error, .detail = fmt::format("HTTP {}", status)};
    if (!failure.message.empty()) {
        notice.text = in_terminal && !failure.slash_message.empty() ? failure.slash_message : failure.message;
        // The number came from the class, not from a server, so it isn't shown beside a message of
        // our own.
        if (!failure.http_status) notice.detail.clear();
        return notice;
    }
    const std::string evidence(utf8_prefix(trim(failure.details), 4096));
    const std::string title(providers::refusal_title(status));

    auto parsed = json::Document::parse(evidence);
    // Without JSON this is a null value, which leads to the plain text branch; where it is an
    // object, `parsed` is set.
    json::Value error = parsed ? parsed->root()["error"] : json::Value();
    std::string_view message = error["message"].text();
    // Each text alone: behind "invalid_api_key: " the message's first word would seem to be a key.
    if (error.is(json::Kind::object)) {
        // Redacted before the cut, since half a key might no longer be recognised as one. An empty
        // message gives way to the status's title.
        notice.text = cut_end(message.empty() ? title : redact_secrets(message), kNoticeBytes);
        if (auto found = providers::find_error_code(parsed->root()))
            notice.detail.append(" · ").append(redact_secrets(found->code));
        // A provider that isn't a string, such as 7, is passed over in favour of the names listed
        // in the message.
        const std::string_view provider =
            error["provider"].string().value_or(providers::considered_providers(message));
        if (!provider.empty()) notice.detail.append(" · Provider: ").append(redact_secrets(provider));
    } else {
        notice.text = cut_end(evidence.empty() ? title : redact_secrets(evidence), kNoticeBytes);
    }
    // Appended after the cut, so that a long message can't push the hint out; the text may exceed
    // kNoticeBytes by it. For a plain text body `message` is empty and no hint follows.
    if (status == 403) notice.text += plan_hint(message);
    notice.detail = cut_end(redact_secrets(notice.detail), kNoticeBytes);
    return notice;
}

}  // namespace zelk::agent
