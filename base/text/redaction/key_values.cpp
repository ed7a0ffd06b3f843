#include "base/text/redaction/key_values.h"

#include <string.h>

#include <algorithm>
#include <cerrno>
#include <optional>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"

namespace zelk {
namespace {

constexpr std::string_view kMask = "[redacted]";
constexpr size_t kMostKeyBytes = 64, kMostStringBytes = 4096;

// Where the name ends that the text begins with, such as "this.token".
size_t name_end(std::string_view text) {
    const auto is_name = [](char c) { return is_word_byte(c) || c == '.' || c == ':' || c == '?'; };
    return static_cast<size_t>(std::ranges::find_if_not(text, is_name) - text.begin());
}

std::string_view last_name(std::string_view name) { return name.substr(name.find_last_of(".:") + 1); }

// "$TOKEN", "${DB_PASSWORD}", "$(pass show x)"
bool is_variable(std::string_view value) {
    if (!value.starts_with('$')) return false;
    if (value.substr(1).starts_with('(')) return true;
    std::string_view name = value.substr(1);
    if (name.starts_with('{') && name.ends_with('}')) name = name.substr(1, name.size() - 2);
    return std::ranges::all_of(name, is_word_byte) &&
           (is_sensitive_key(name) ||
            std::ranges::none_of(name, [](char c) { return c >= 'a' && c <= 'z'; }));
}

bool is_key_byte(unsigned char c) { return is_letter_or_digit(c) || c == '.' || c == '-' || c == '_'; }

// The quote that stands there: ", ' or, as inside a JSON string, \".
std::string_view quote_at(std::string_view text, size_t at) {
    std::string_view rest = text.substr(std::min(at, text.size()));
    if (rest.starts_with("\\\"")) return rest.substr(0, 2);
    if (rest.starts_with('"') || rest.starts_with('\'')) return rest.substr(0, 1);
    return {};
}

// Where the value that starts there ends. `quote`: what opened it.
size_t value_end(std::string_view text, size_t at, std::string_view quote) {
    if (quote.empty()) return std::min(text.find_first_of("\t\n\r \"',;\\]}", at), text.size());
    if (quote.size() == 2) {
        const size_t end = std::min(text.find(quote, at), text.size());
        return std::min(text.substr(0, end).find('\n', at), end);
    }
    for (; at < text.size() && text[at] != quote[0] && text[at] != '\n'; ++at)
        if (text[at] == '\\') ++at;
    return std::min(at, text.size());
}

// Besides is_everyday_value: names that are compared, a place in a file ("token.cpp:12:5"), and what is said
// of a file ("cat: secret: Permission denied").
bool is_everyday(std::string_view key, std::string_view separator, std::string_view rest,
                 std::string_view value) {
    if (is_everyday_value(key, value)) return true;
    const size_t name = name_end(value);
    const std::string_view behind = rest.substr(value.size());
    if (name > 0 && value.substr(name).starts_with('(') && behind.starts_with(','))
        return true;  // make(a, b)
    if (separator == "= " && behind.starts_with(';') && value.find_first_of("/+0123456789") == value.npos)
        return true;  // a statement, where texts have quotes
    if (value.starts_with("${") && std::ranges::all_of(value.substr(2), is_word_byte) &&
        token_end(rest, value.size() + 1) == value.size() + 1)
        return true;
    if (separator.starts_with("==") && name > 0 && value.find_first_of("0123456789") == value.npos)
        return true;
    if (!separator.starts_with(':')) return false;
    const size_t number = std::min(rest.find_first_not_of("0123456789"), rest.size());
    if (separator == ":" && number > 0 && rest.substr(number).starts_with(':')) return true;
    if (rest.starts_with("command not found") || rest.starts_with("not found")) return true;
    for (int code = EPERM; code <= ELOOP; ++code)
        if (rest.starts_with(::strerrordesc_np(code))) return true;
    return false;
}

// "unexpected token: foo" is about a program's text: within a sentence, and nothing that was drawn.
bool is_plain_token(std::string_view before, std::string_view key, std::string_view value) {
    const size_t last = before.find_last_not_of(' ');
    return last != before.npos &&
           (is_word_byte(before[last]) || std::string_view(":/.").contains(before[last])) &&
           equal_ignoring_case(key, "token: ") &&
           (value.size() < 4 || (value.size() < 24 && value.find_first_of("0123456789") == value.npos));
}

// "token_type", "tokenizer", "password_file" say something of secrets, but none.
bool is_about(std::string_view key) {
    const std::string lower = lower_ascii(key);
    return lower.contains("tokeniz") ||
           std::ranges::any_of(
               std::initializer_list<std::string_view>{"type", "endpoint", "count", "limit", "length", "name",
                                                       "field", "supported", "file", "path"},
               [&](std::string_view end) { return lower.ends_with(end); });
}

// "auth": "bmFtZTp3b3Jk", as Docker keeps it
bool is_login(std::string_view value) {
    return value.size() >= 8 && from_base64(value).value_or("").contains(':');
}

// <password>word</password>
std::optional<ValueSpan> element_at(std::string_view text, size_t start, size_t end) {
    if (start == 0 || text[start - 1] != '<' || !is_sensitive_key(text.substr(start, end - start)))
        return std::nullopt;
    const size_t last = text.find_first_of("<\n", end + 1);
    return last != text.npos && last > end + 1 && text.substr(last).starts_with("</")
               ? std::optional(ValueSpan{end + 1, last})
               : std::nullopt;
}

std::string displayed_string(std::string_view text) {
    std::string shown = redact_key_values(redact_secrets(text));
    if (shown.size() <= kMostStringBytes) return shown;
    std::string cut = cut_end(shown, kMostStringBytes, "");
    return cut + "…[" + std::to_string(shown.size() - cut.size()) + " more bytes]";
}

void write_displayed(json::Writer& out, json::Value value) {
    switch (value.kind()) {
        case json::Kind::object:
            out.begin_object();
            for (auto [key, member] : value.members()) {
                out.key(key);
                bool is_secret = member.is(json::Kind::string) && is_sensitive_key(key);
                is_secret ? void(out.value(kMask)) : write_displayed(out, member);
            }
            out.end_object();
            break;
        case json::Kind::array:
            out.begin_array();
            for (json::Value item : value.items()) write_displayed(out, item);
            out.end_array();
            break;
        case json::Kind::string: out.value(displayed_string(value.text())); break;
        default: out.raw(value.raw());
    }
}

}  // namespace

bool is_sensitive_key(std::string_view name) {
    std::string lower = lower_ascii(name);
    std::erase_if(lower, [](char c) { return c == '-' || c == '_'; });  // "X-Api-Key", "api_key", "apiKey"
    if (is_one_of(lower, {"databaseurl", "mysqlpwd"})) return true;
    if (name.ends_with("_PASS") || name == "_auth") return true;  // "pass" may be a test's result
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"password", "passwd", "passphrase", "apikey", "secret",
                                                "token", "privatekey", "accesskey", "accountkey",
                                                "clientkeydata"},
        [&](std::string_view part) { return lower.contains(part); });
}

bool is_everyday_value(std::string_view key, std::string_view value) {
    if (is_about(key)) return true;
    if (is_one_of(value.substr(0, value.find(')')),
                  {"null", "nil", "None", "undefined", "true", "false", "string", "str", "String", "await",
                   "new", "async", "function", "return", "${{"}))
        return true;
    constexpr size_t kShort = 4;  // "[", "[&", "?"
    if (value.size() < kShort && std::ranges::none_of(value, is_letter_or_digit)) return true;
    if (value.starts_with('<') || is_variable(value)) return true;  // "<your token>", "</label>"
    const size_t end = name_end(value);
    const std::string_view name = value.substr(0, end), behind = value.substr(end);
    if (name.empty()) return false;
    if (!behind.empty() && std::string_view("([").contains(behind[0]) &&
        std::string_view("([)").contains(value.back()))
        return true;
    // "password = user.password", "apiKey: process.env.API_KEY"
    return (behind.empty() || std::string_view(")&|").contains(behind[0])) &&
           (equal_ignoring_case(last_name(name), last_name(key)) ||
            (name.contains('.') && is_sensitive_key(last_name(name))));
}

std::optional<ValueSpan> sensitive_value_at(std::string_view text, size_t at) {
    std::string_view key_quote = quote_at(text, at);
    size_t start = at + key_quote.size(), end = start;
    while (end < text.size() && end - start <= kMostKeyBytes && is_key_byte(text[end])) ++end;
    std::string_view key = text.substr(start, end - start);
    if (key.empty() || key.size() > kMostKeyBytes) return std::nullopt;
    if (!key_quote.empty() && quote_at(text, end) != key_quote) return std::nullopt;
    if (text.substr(end).starts_with('>')) return element_at(text, start, end);
    const size_t mark = text.find_first_not_of(" \t", end + key_quote.size());
    if (mark == text.npos || (text[mark] != '=' && text[mark] != ':')) return std::nullopt;
    if (text.substr(mark).starts_with("::")) return std::nullopt;  // Token::new
    const bool is_arrow = text.substr(mark).starts_with("=>");     // 'password' => 'word'
    end = text.find_first_not_of("= \t", mark + 1 + is_arrow);     // also := and ==
    if (end == text.npos || (!is_sensitive_key(key) && key != "auth")) return std::nullopt;

    std::string_view quote = quote_at(text, end);
    if (is_arrow && quote.empty()) return std::nullopt;  // a function
    ValueSpan span{.start = end + quote.size()};
    span.end = value_end(text, span.start, quote);
    std::string_view value = text.substr(span.start, span.end - span.start);
    // "max_tokens: 4096", "kLongestSecret = 512"; a PIN is a password's.
    const bool is_count =
        value.find_first_not_of("0123456789.,kM") == value.npos &&
        (lower_ascii(key).ends_with("tokens") || (value.size() < 6 && !lower_ascii(key).contains("pass")));
    if (key == "auth" && !is_login(value)) return std::nullopt;
    if (value.empty() || is_count || equal_ignoring_case(text.substr(span.start, kMask.size()), kMask))
        return std::nullopt;
    if (quote.empty() ? is_everyday(key, text.substr(mark, end - mark), text.substr(end), value)
                      : is_about(key) || is_variable(value))
        return std::nullopt;
    if (is_plain_token(text.substr(0, at), text.substr(at, end - at), value)) return std::nullopt;
    return span;
}

std::string redact_key_values(std::string_view text) {
    std::string result;
    size_t copied = 0;
    for (size_t at = 0; at < text.size();) {
        bool starts = (at == 0 || !is_key_byte(text[at - 1])) &&
                      (is_key_byte(text[at]) || text[at] == '"' || text[at] == '\'' || text[at] == '\\');
        auto secret = starts ? sensitive_value_at(text, at) : std::nullopt;
        if (!secret) {
            ++at;
            continue;
        }
        result.append(text.substr(copied, secret->start - copied)).append(kMask);
        at = copied = secret->end;
    }
    return result.append(text.substr(copied));
}

std::string displayed_arguments(std::string_view arguments_json) {
    auto arguments = json::Document::parse(std::string(arguments_json), {.max_depth = 64});
    if (!arguments || !arguments->root().is(json::Kind::object)) return {};
    std::string shown;
    json::Writer out(shown);
    write_displayed(out, arguments->root());
    return shown;
}

}  // namespace zelk
