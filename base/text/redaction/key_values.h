#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Secrets that stand behind their names: `password=…`, `"api_key": "…"`.
namespace zelk {

// Whether what a key of that name holds is none of anybody's business.
bool is_sensitive_key(std::string_view name);

// Whether code or a help text has that behind such a key, without quotes: no value, a type, a placeholder, or
// what gives one: "next()", "$TOKEN", "user.password".
bool is_everyday_value(std::string_view key, std::string_view value);

// "$TOKEN", "${db.password}", "$(pass show x)"
bool is_variable(std::string_view value);

// Whether a machine made it, as keys and tokens are: not only names and small numbers, as in
// "sk-folding-cube-2".
bool is_drawn(std::string_view text);

// The value of the sensitive key that starts there, with its quote if it has one.
struct ValueSpan {
    size_t start{}, end{};
};
std::optional<ValueSpan> sensitive_value_at(std::string_view text, size_t at);

// The argument of a command that stands there or behind blanks, without its quotes.
ValueSpan argument_at(std::string_view text, size_t at);

// The text with "[redacted]" in place of the values of sensitive keys.
std::string redact_key_values(std::string_view text);

// A tool call's arguments as they may be shown and kept: a compact JSON object without secrets, each string
// in it cut after 4096 bytes. Empty for what isn't an object.
std::string displayed_arguments(std::string_view arguments_json);

}  // namespace zelk
