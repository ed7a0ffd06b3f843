/*
 * Sorts the error events of a gateway stream into classes and keeps one short text to show for
 * them. add_event classifies an event by its error code and HTTP status, holds on to the
 * weightiest class so far in class_, and lets describe fill detail_ while that is empty. describe
 * looks at the event's own fields, then at "error" and "providerError", and set masks secrets and
 * limits the length. reports_stream_timeout keeps no state and looks for the timeout code in a
 * finish event.
 */
#include "engine/providers/gateway/stream_errors.h"

#include <algorithm>
#include <optional>

#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/providers/errors.h"

namespace zelk::providers {
namespace {

using Class = StreamErrors::Class;
constexpr std::string_view kTimeout = "gateway_stream_timeout";

struct Row {
    std::string_view code;
    Class error_class;
};
// A code in this table wins over the status: "overloaded" with status 400 is still transient.
constexpr Row kCodes[] = {
    {kTimeout, Class::stream_timeout},
    {"server_error", Class::transient},
    {"internal_server_error", Class::transient},
    {"api_error", Class::transient},
    {"provider_error", Class::transient},
    {"provider_down", Class::transient},
    {"provider_unavailable", Class::transient},
    {"no_available_providers", Class::transient},
    {"service_unavailable", Class::transient},
    {"bad_gateway", Class::transient},
    {"overloaded", Class::transient},
    {"overloaded_error", Class::transient},
    {"timeout_error", Class::transient},
    {"gateway_timeout", Class::transient},
    {"gateway_stream_terminated", Class::transient},
    {"rate_limit_exceeded", Class::rate_limited},
    {"rate_limit_error", Class::rate_limited},
    {"rate_limited", Class::rate_limited},
    {"too_many_requests", Class::rate_limited},
};  // all others: not worth another try

// Looks at the event, its error and the error's param, in that order. The first status from 100 to
// 599 decides; others are passed over.
std::optional<Class> class_of_status(json::Value event) {
    json::Value error = event["error"];
    for (json::Value at : {event, error, error["param"]}) {
        auto status = at["statusCode"].integer();
        if (!status || *status < 100 || *status > 599) continue;
        if (*status == 429) return Class::rate_limited;
        // 501 and 505 are the server errors not worth another try, so 503 is transient and 501 is
        // not.
        if (*status >= 500) return *status == 501 || *status == 505 ? Class::non_retryable : Class::transient;
        if (*status >= 400) return Class::non_retryable;
        // A valid status below 400 says nothing about the error, and it ends the search too.
        return {};
    }
    return {};
}

bool is_content_filter(json::Value event, const ErrorCode& found) {
    if (found.code != "invalid_request_error" ||
        !found.holder["message"].text().contains("Output blocked by content filtering policy"))
        return false;
    json::Value error = event["error"], provider = event["providerError"];
    // Each status that is present must be 400. Places without one don't count against the filter,
    // but a status that isn't an integer does.
    for (json::Value at :
         {event, found.holder, found.holder["param"], error, error["param"], provider, provider["param"]})
        if (json::Value status = at["statusCode"]; status && status.integer() != 400) return false;
    return true;
}

Class classify(json::Value event) {
    auto found = find_error_code(event);
    // Has to come before the lists below, where "invalid_request_error" would make it merely
    // non-retryable.
    if (found && is_content_filter(event, *found)) return Class::content_filter;
    auto by_status = class_of_status(event);
    if (!found) return by_status.value_or(Class::uncoded);
    const Row* row = std::ranges::find(kCodes, found->code, &Row::code);
    if (row != std::end(kCodes)) return row->error_class;
    // These codes also win over the status: "insufficient_quota" with 429 is not retried, although
    // 429 alone means rate limited.
    for (std::string_view final :
         {"invalid_request_error", "invalid_prompt", "context_length_exceeded", "authentication_error",
          "permission_error", "model_not_found", "api_key_required", "credit_card_required",
          "RestrictedProvidersError", "no_providers_available", "insufficient_quota"})
        if (found->code == final) return Class::non_retryable;
    // For an unknown code the status decides, and without one the error isn't retried.
    return by_status.value_or(Class::non_retryable);
}

// Depends on the order of the Class enumerators. Those with a value of 3 or more weigh the same,
// so among them the first one seen stays.
int weight(Class error_class) { return std::min(static_cast<int>(error_class), 3); }

bool is_timeout(json::Value error) {
    return error["code"].text() == kTimeout || error["type"].text() == kTimeout;
}

}  // namespace

bool reports_stream_timeout(json::Value finish) {
    return is_timeout(finish) || is_timeout(finish["error"]) || is_timeout(finish["providerError"]) ||
           finish["finishReason"]["raw"].text() == kTimeout;
}

void StreamErrors::add_event(json::Value event) {
    Class error_class = classify(event);
    // Only a weightier class replaces the old one. The detail is cleared with it, so that a lesser
    // event's text doesn't describe the new class.
    if (!seen_ || weight(error_class) > weight(class_)) {
        class_ = error_class;
        detail_.clear();
    }
    seen_ = true;
    describe(event);
}

void StreamErrors::describe(json::Value event) {
    // The first text found stays. The event's own type is not used as a label, hence the false.
    if (!event.is(json::Kind::object) || !detail_.empty() || describe_fields(event, false)) return;
    for (const char* name : {"error", "providerError"}) {
        json::Value error = event[name];
        if (!error.text().empty()) return set("provider_error: " + std::string(error.text()));
        bool last = std::string_view(name) == "providerError";
        // An "error" that is neither text nor object is skipped in favour of "providerError";
        // there, such a value is written out as JSON.
        if (!error || (!error.is(json::Kind::object) && !last)) continue;
        if (error.is(json::Kind::object) && describe_nested(error)) return;
        // Checked before the value is written out as JSON, so deep nesting ends in a plain label.
        if (json::deeper_than(error.raw(), 32)) {
            trace("stream", "provider failure detail nests past 32 levels; using the provider_error label");
            return set("provider_error");
        }
        return set(json::compact(error));
    }
}

// The gateway wraps a provider's error in one of its own, which says less.
bool StreamErrors::describe_nested(json::Value error) {
    std::string_view type = error["type"].text();
    bool says_little =
        error["code"].text().empty() && (type.empty() || type == "error" || type == "AI_APICallError");
    // An outer error with no code and a type that is absent, "error" or "AI_APICallError" gives
    // way to the one inside it, provided that one yields a text.
    if (says_little && error["error"].is(json::Kind::object) && describe_fields(error["error"], true))
        return true;
    return describe_fields(error, true);
}

bool StreamErrors::describe_fields(json::Value error, bool type_is_label) {
    std::string label(error["code"].text());
    // The type stands in only when there is no code, so
    // {"type":"overloaded_error","message":"Busy"} becomes "overloaded_error: Busy".
    if (!error["code"] && type_is_label && error["type"].text() != "error") label = error["type"].text();
    std::string_view message = error["message"].text();
    if (!label.empty() && !message.empty()) {
        set(label + ": " + std::string(message));
        return true;
    }
    // Reached when label or message is missing. A readable text is preferred to a bare label, so
    // code "x" with detail "y" gives "provider_error: y".
    for (const char* name : {"message", "detail", "details", "reason"}) {
        if (error[name].text().empty()) continue;
        set("provider_error: " + std::string(error[name].text()));
        return true;
    }
    // Returning false lets the caller look for a text elsewhere.
    if (label.empty()) return false;
    set(std::move(label));
    return true;
}

void StreamErrors::set(std::string text) {
    constexpr size_t kMostBytes = 600;
    // Masking comes before the cut, because a secret split at the limit would no longer match and
    // its first part would be shown.
    mask_secrets(text, secrets_);
    std::string_view shown = trim(text);
    // A blank text leaves detail_ as it was, so a later event can still fill it.
    if (!shown.empty()) detail_ = cut_end(shown, kMostBytes, "");
}

}  // namespace zelk::providers
