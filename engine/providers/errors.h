#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/json/json.h"
#include "engine/providers/provider.h"

namespace zelk::providers {

// What a provider's refusal means, whichever provider it was. Records store the number: the order stays.
enum class ProviderErrorClass : int {
    invalid_request,
    unauthorized,
    forbidden,
    request_too_large,
    rate_limited,
    quota_exhausted,
    server_error,
    bad_gateway,
    unavailable,
    gateway_timeout,
    provider_error
};
std::string_view class_word(ProviderErrorClass error_class);  // "rate_limited"
int class_status(ProviderErrorClass error_class);  // the HTTP status to show where none was received

std::optional<ProviderErrorClass> classify_status(int http_status);
// By the type that an error within a stream has.
std::optional<ProviderErrorClass> classify_type(std::string_view type);
// A rate limit whose answer says that the quota is spent is quota_exhausted.
ProviderErrorClass refine_rate_limit(ProviderErrorClass error_class, std::string_view body);

// Whether a provider's words say that the conversation outgrew the model's window.
bool speaks_of_overflow(std::string_view message);

// How an exchange that never got an answer's status, or lost the answer, broke down: by the error's name.
ModelFailure::Transport transport_failure(std::string_view error_name);

// The seconds of a Retry-After header; a date is not read.
std::optional<uint32_t> retry_after_seconds(std::string_view header);

// The error code in any of the shapes in which providers wrap one, and the object that held it.
struct ErrorCode {
    std::string_view code;
    json::Value holder;
};
std::optional<ErrorCode> find_error_code(json::Value body);

// " (limit: 0 requests per day)" at the start of the text, as it follows a quota message.
struct QuotaWindow {
    bool limit_is_zero{};
};
std::optional<QuotaWindow> quota_window(std::string_view text);

// The providers that the gateway tried, when only its message names them. Empty: it names none.
std::string_view considered_providers(std::string_view message);

// Overwrites each secret with asterisks, also in the form that it takes inside a JSON string.
void mask_secrets(std::string& text, std::span<const Secret> secrets);

// The body of a refusal as it may be kept and shown: bounded, written anew, masked.
std::string readable_error_body(std::string_view body, std::span<const Secret> secrets);

std::string_view refusal_title(int http_status);  // "API access denied"
// One line for people about a refusal, in at most `max_bytes`. `body` comes from readable_error_body.
std::string refusal_line(int http_status, std::string_view body, size_t max_bytes = 1024);

}  // namespace zelk::providers
