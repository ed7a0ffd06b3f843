/*
 * Turns what a provider or the connection reports into a class, a transport kind and text fit to
 * show. A status goes through `classify_status` and then `refine_rate_limit`, which reads the body
 * with `find_error_code`. The body goes through `readable_error_body`, which bounds and masks it,
 * before `refusal_line` makes one line of it. The functions share constant tables and no changing
 * state, and several return views into their input, which must outlive them.
 */
#include "engine/providers/errors.h"

#include <algorithm>
#include <limits>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/text/redaction/secrets.h"
#include "base/text/take_start.h"
#include "engine/providers/account/credits.h"

namespace zelk::providers {

namespace {

struct ClassRow {
    std::string_view word;
    int status;
};
// The table does not invert `classify_status`: 429 stands for two classes, and 520 would be read
// back as server_error, not provider_error.
constexpr auto kClasses = enum_table<ProviderErrorClass, ClassRow>(
    {{ProviderErrorClass::invalid_request, {"invalid_request", 400}},
     {ProviderErrorClass::unauthorized, {"unauthorized", 401}},
     {ProviderErrorClass::forbidden, {"forbidden", 403}},
     {ProviderErrorClass::request_too_large, {"request_too_large", 413}},
     {ProviderErrorClass::rate_limited, {"rate_limited", 429}},
     {ProviderErrorClass::quota_exhausted, {"quota_exhausted", 429}},
     {ProviderErrorClass::server_error, {"server_error", 500}},
     {ProviderErrorClass::bad_gateway, {"bad_gateway", 502}},
     {ProviderErrorClass::unavailable, {"unavailable", 503}},
     {ProviderErrorClass::gateway_timeout, {"gateway_timeout", 504}},
     {ProviderErrorClass::provider_error, {"provider_error", 520}}});

}  // namespace

std::string_view class_word(ProviderErrorClass error_class) { return kClasses[error_class].word; }
int class_status(ProviderErrorClass error_class) { return kClasses[error_class].status; }

// Named statuses come first and the rest of the 5xx range falls to server_error, 500 and 599
// alike. Anything else, such as 404, has no class, and the caller picks a fallback.
std::optional<ProviderErrorClass> classify_status(int http_status) {
    switch (http_status) {
        case 400: return ProviderErrorClass::invalid_request;
        case 401: return ProviderErrorClass::unauthorized;
        case 403: return ProviderErrorClass::forbidden;
        case 413: return ProviderErrorClass::request_too_large;
        case 429: return ProviderErrorClass::rate_limited;
        // These two need their own cases, or the range check below would make them server_error.
        case 501:
        case 505: return {};  // asking again won't help
        case 502: return ProviderErrorClass::bad_gateway;
        case 503: return ProviderErrorClass::unavailable;
        case 504: return ProviderErrorClass::gateway_timeout;
    }
    if (http_status >= 500 && http_status < 600) return ProviderErrorClass::server_error;
    return {};
}

// Matches the whole word, case included. Several types share server_error, and an unknown type
// gives nothing.
std::optional<ProviderErrorClass> classify_type(std::string_view type) {
    using enum ProviderErrorClass;
    struct Row {
        std::string_view type;
        ProviderErrorClass error_class;
    };
    static constexpr Row kRows[] = {{"invalid_request_error", invalid_request},
                                    {"authentication_error", unauthorized},
                                    {"permission_error", forbidden},
                                    {"request_too_large", request_too_large},
                                    {"rate_limit_error", rate_limited},
                                    {"api_error", server_error},
                                    {"server_error", server_error},
                                    {"overloaded_error", server_error},
                                    {"timeout_error", gateway_timeout}};
    for (const Row& row : kRows)
        if (row.type == type) return row.error_class;
    return {};
}

ProviderErrorClass refine_rate_limit(ProviderErrorClass error_class, std::string_view body) {
    // Other classes pass through unchanged, so callers may hand in whatever class they have.
    if (error_class != ProviderErrorClass::rate_limited || body.empty()) return error_class;
    auto parsed = json::Document::parse(std::string(body));
    // A body that is not JSON proves nothing about the quota, so the class stays rate_limited.
    if (!parsed) return error_class;
    auto found = find_error_code(parsed->root());
    return found && found->code == "insufficient_quota" ? ProviderErrorClass::quota_exhausted : error_class;
}

bool speaks_of_overflow(std::string_view message) {
    // The message is lowered before the search, so an entry with a capital letter would never
    // match.
    constexpr std::string_view kWords[] = {
        "context_length_exceeded", "exceeds the context window", "exceeded the context window",
        "maximum context length",  "maximum prompt length",      "input is too long",
        "prompt is too long",      "too many input tokens",      "exceeds the maximum number of tokens"};
    const std::string text = lower_ascii(message);
    return std::ranges::any_of(kWords, [&](std::string_view words) { return text.contains(words); });
}

// Looks up the exact error name. A name that is not in the table gives `none`, so an error that is
// renamed elsewhere has to be renamed here too.
ModelFailure::Transport transport_failure(std::string_view error_name) {
    using enum ModelFailure::Transport;
    struct Row {
        std::string_view name;
        ModelFailure::Transport kind;
    };
    // A connection whose setup timed out is unreachable, while a plain "Timeout" is interrupted.
    // Callers that rename the one to the other must look up the first name.
    static constexpr Row kRows[] = {
        {"WriteFailed", interrupted},
        {"ReadFailed", interrupted},
        {"EndOfStream", interrupted},
        {"ConnectionResetByPeer", interrupted},
        {"HttpConnectionClosing", interrupted},
        {"HttpBodyCutOff", interrupted},
        {"Timeout", interrupted},
        {"TlsInitializationFailed", interrupted},
        {"ProxyConnectFailed", interrupted},
        {"LocalAddressGone", interrupted},
        // The answer ended in good order, and too early.
        {"IncompleteStream", interrupted},
        {"ResponsesStreamIncomplete", interrupted},
        {"OpenAICodexStreamIncomplete", interrupted},
        {"XaiGrokStreamIncomplete", interrupted},
        {"NetworkDown", unreachable},
        {"NetworkUnreachable", unreachable},
        {"HostUnreachable", unreachable},
        {"AddressUnavailable", unreachable},
        {"ConnectionRefused", unreachable},
        {"AddressRefused", unreachable},
        {"ConnectionTimedOut", unreachable},
        {"ConnectionSetupTimedOut", unreachable},
        {"UnknownHostName", unreachable},
        {"NameServerFailure", unreachable},
        {"StreamStalled", stalled},
        {"MalformedChatCompletionsChunk", malformed_stream},
        {"MalformedGatewaySseEvent", malformed_stream},
        {"MalformedOpenAICodexSseEvent", malformed_stream},
        {"MalformedXaiGrokSseEvent", malformed_stream},
        {"MalformedResponsesEvent", malformed_stream},
        {"MalformedMessagesEvent", malformed_stream},
        {"MalformedInteractionsEvent", malformed_stream},
        {"Unexpected", unexpected},
    };
    for (const Row& row : kRows)
        if (row.name == error_name) return row.kind;
    return none;
}

std::optional<uint32_t> retry_after_seconds(std::string_view header) {
    header = trim(header);
    if (header.empty() || header.find_first_not_of("0123456789") != std::string_view::npos) return {};
    // With nothing but digits left, reading fails only when the number is too large. It then
    // becomes the longest wait instead of no wait: twenty nines give 4294967295.
    return read_number<uint32_t>(header).value_or(std::numeric_limits<uint32_t>::max());
}

namespace {

// Some wrap the provider's own error in an object whose type says only that it is one.
std::string_view telling_type(json::Value object) {
    std::string_view type = object["type"].text();
    // The empty view makes `code_of` go on to the nested object, where the real code or type is.
    return type == "error" || type == "AI_APICallError" ? std::string_view() : type;
}

// Looks at the object and then at its "error" member, and at each takes the code before the type.
// For {"type":"error","error":{"code":"x"}} the outer level tells nothing, so the result is x with
// the inner object as holder.
std::optional<ErrorCode> code_of(json::Value object) {
    for (json::Value at : {object, object["error"]}) {
        if (std::string_view code = at["code"].text(); !code.empty()) return ErrorCode{code, at};
        if (std::string_view type = telling_type(at); !type.empty()) return ErrorCode{type, at};
    }
    return {};
}

}  // namespace

// The first match wins. At the top level only "code" counts: {"type":"insufficient_quota"} finds
// nothing, while the same type inside "error" or "providerError" is found. The code is a view, so
// the parsed document must stay alive while it is used.
std::optional<ErrorCode> find_error_code(json::Value body) {
    if (std::string_view code = body["code"].text(); !code.empty()) return ErrorCode{code, body};
    if (auto found = code_of(body["error"])) return found;
    return code_of(body["providerError"]);
}

std::optional<QuotaWindow> quota_window(std::string_view text) {
    // The phrase is short, so lowering 128 bytes is enough however long the text is. `rest` is a
    // view into `lower`, which must not change from here on.
    std::string lower = lower_ascii(text.substr(0, 128));
    std::string_view rest = lower;
    auto take = [&rest](std::string_view word) { return take_start(rest, word); };
    auto take_one_of = [&take](std::initializer_list<std::string_view> words) {
        // `any_of` stops at the first success, so no more than one of the words is consumed.
        return std::any_of(words.begin(), words.end(), take);
    };
    QuotaWindow window;
    if (!take(" (")) return {};
    // The limit is optional: " (usage per month)" is a window too, with `limit_is_zero` left
    // false.
    if (take("limit: ")) {
        // The search gives npos when digits run to the end, and `min` turns that into the length.
        size_t digits = std::min(rest.find_first_not_of("0123456789"), rest.size());
        if (digits == 0) return {};
        // Compares the digits as text: "0" is zero, "50" is not.
        window.limit_is_zero = rest.substr(0, digits) == "0";
        rest.remove_prefix(digits);
        if (!take(" ")) return {};
    }
    // The order of the operands is the grammar, since each `take` moves `rest` on. " (limit: 0
    // requests per day) left" passes, and what follows the parenthesis is ignored; "per year"
    // fails.
    if (!take_one_of({"tokens", "requests", "usage", "allowance"}) || !take(" per ") ||
        !take_one_of({"month", "day"}) || !take(")"))
        return {};
    return window;
}

// Returns a part of `message` itself. The list ends before the first tab, line break or full stop:
// "Providers considered: a, b. Sorry" gives "a, b".
std::string_view considered_providers(std::string_view message) {
    constexpr std::string_view kMarker = "Providers considered: ";
    size_t at = message.find(kMarker);
    if (at == std::string_view::npos) return {};
    message.remove_prefix(at + kMarker.size());
    // With only blanks after the marker the search gives npos, and `min` keeps the cut within the
    // text, leaving an empty result.
    message.remove_prefix(std::min(message.find_first_not_of(" \t"), message.size()));
    return message.substr(0, message.find_first_of("\t\n\r."));
}

void mask_secrets(std::string& text, std::span<const Secret> secrets) {
    const std::string before = text;  // a masked part must not hide the start of another secret
    auto mask = [&](std::string_view form) {
        if (form.empty()) return;
        // Advancing by one byte also finds occurrences that overlap. Masking keeps the length, so
        // a position found in `before` is valid in `text`.
        for (size_t at = before.find(form); at != std::string::npos; at = before.find(form, at + 1))
            std::fill_n(text.begin() + static_cast<std::ptrdiff_t>(at), form.size(), '*');
    };
    for (const Secret& secret : secrets) {
        mask(secret.reveal());
        std::string escaped = json::quoted(secret.reveal());
        // `quoted` puts a quotation mark at each end. Inside a longer JSON string these are
        // absent, so they are cut off before the search.
        mask(std::string_view(escaped).substr(1, escaped.size() - 2));
        // The escaped form still spells out the secret, so this copy is erased before its memory
        // is given back.
        wipe(escaped);
    }
}

// The order matters: size and nesting are checked before parsing, and masking comes last, on the
// text that is returned. A body over a limit is replaced by a fixed sentence, not shortened.
std::string readable_error_body(std::string_view body, std::span<const Secret> secrets) {
    constexpr size_t kMaxBody = 65536, kMaxSecret = 16384, kMaxDepth = 64;
    constexpr const char* kTooLong = "Provider error details exceeded the local limit";
    bool long_secret = std::any_of(secrets.begin(), secrets.end(),
                                   [](const Secret& secret) { return secret.reveal().size() > kMaxSecret; });
    if (body.size() > kMaxBody || long_secret) return kTooLong;
    if (json::deeper_than(body, kMaxDepth)) return "Provider error details exceeded the nesting limit";
    std::string text;
    if (auto parsed = json::Document::parse(std::string(body))) {
        text = json::compact(parsed->root());
    } else {
        std::string_view trimmed = trim(body);
        // Text that starts like JSON but does not parse is withheld: it may hold a secret in an
        // escaped spelling that the mask does not look for.
        if (!trimmed.empty() && std::string_view("\"[{").contains(trimmed.front()))
            return "Provider error details could not be decoded";
        text = body;
    }
    // Checked again because the rewritten text can be longer than the body was.
    if (text.size() > kMaxBody) return kTooLong;
    mask_secrets(text, secrets);
    return text;
}

namespace {

constexpr std::string_view kDot = " \u00b7 ";

// The phrases are compared with lowered text and so must be in lower case. The first match
// decides, and an empty result means no hint.
std::string plan_hint(std::string_view message) {
    std::string lower = lower_ascii(message);
    if (lower.contains("quillet credits are used up"))
        return "This API key spends only Quillet credit, so it does not fall back to Sorvane credits. Wait "
               "for the next billing period, or use a standard API key or zelk login.";
    if (lower.contains("scoped to brantel quillet"))
        return "This API key works only with Quillet models at standard speed. Choose one under Quillet in "
               "/models, or use a standard API key.";
    if (lower.contains("requires an active brantel quillet"))
        return "Subscribe in the Quillet tab at " + plan_page() +
               ", or switch to the team that has Quillet with zelk teams or /login.";
    return {};
}

std::string first_text(std::initializer_list<std::string_view> texts) {
    for (std::string_view text : texts)
        if (!text.empty()) return std::string(text);
    return {};
}

}  // namespace

std::string_view refusal_title(int http_status) {
    return http_status == 401 || http_status == 403 ? "API access denied" : "API request failed";
}

std::string refusal_line(int http_status, std::string_view body, size_t max_bytes) {
    std::string status = "HTTP " + std::to_string(http_status);
    if (body.empty()) return status;
    // Control characters are spelled out before the cut, so the limit holds for the shown text:
    // the one byte \x1b becomes four.
    auto shown = [&](const std::string& line) { return cut_end(printable(line), max_bytes); };

    auto parsed = json::Document::parse(std::string(body));
    json::Value error = parsed ? parsed->root()["error"] : json::Value();
    // Plain text, broken JSON and JSON without an "error" object all end here, with the whole body
    // behind the status.
    if (!error.is(json::Kind::object)) return shown(status + ": " + redact_secrets(body));

    // Each alone: behind "invalid_api_key: " the message's first word would seem to be a key.
    const std::string code = redact_secrets(
        first_text({error["code"].text(), error["type"].text(), error["param"]["name"].text()}));
    const std::string message =
        redact_secrets(first_text({error["message"].text(), error["param"]["message"].text()}));
    std::string line(refusal_title(http_status));
    line.append(kDot).append(status);
    // The provider's own field wins, and the message is searched for names only without it.
    if (auto provider = error["provider"].string()) {
        line.append(kDot).append("Provider: ").append(redact_secrets(*provider));
    } else if (std::string_view named = considered_providers(message); !named.empty()) {
        line.append(kDot).append("Provider: ").append(named);
    }
    if (!code.empty()) line.append(kDot).append(code);
    // A message that merely repeats the code is left out. Otherwise it follows the code after a
    // colon, or stands behind a dot when there is no code.
    if (!message.empty() && message != code) line.append(code.empty() ? kDot : ": ").append(message);
    // The hints belong to 403 alone: the same words with 401 get none.
    if (http_status == 403) {
        if (std::string hint = plan_hint(message); !hint.empty()) line.append(kDot).append(hint);
    }
    return shown(line);
}

}  // namespace zelk::providers
